import type { NotificationRequest } from "@mivo/shared/bridge/desktop";
import { windowPushes, windowRequests } from "@mivo/shared/bridge/requests/window";
import { reportHandledError } from "@mivo/shared/report/handled";
import { recordTools } from "@mivo/shared/runtime/protocol/tools/records";
import { useEffect, useRef } from "react";
import { askBridge, bridgeOf, featureOff, followBridge } from "../../device/bridge";
import { useI18n } from "../../i18n/use-i18n";
import { approvalCount } from "../../needs-you/approvals-of-chats";
import { needsYouBoard, useNeedsYouBoard } from "../../needs-you/board";
import { NOTIFICATION_TITLE_KEYS } from "../../needs-you/notification-rules";
import { sessionChatHash } from "../../needs-you/session-chat";
import { navigate, openNeedsYouAt } from "../../router/router";
import { useAccount } from "../../stores/account";
import { useAppApi } from "../../stores/connection";
import { useRuntimeClient } from "../../stores/current-runtime";
import { useFirstRun, useSettings, useSettingsLoaded } from "../../stores/records";
import { type NotificationItem, newNotificationMemory, newNotifications } from "./diff";

const waitingCount = ({ approvals }: ReturnType<typeof needsYouBoard.getSnapshot>) =>
  approvalCount(approvals);

/** Tells the person through the system what waits for them, and shows how much on the application's icon. */
export function useDesktopNotifications(): void {
  const i18n = useI18n();
  const { notifications } = useSettings();
  const isLoaded = useSettingsLoaded();
  const isThroughFirstRun = useFirstRun().step === "done";
  // macOS asks whether it may show notifications, which the first run explains.
  const isAllowed = isThroughFirstRun || !bridgeOf()?.macPermissions;
  const isOn = isLoaded && notifications && isAllowed;

  const count = useNeedsYouBoard(waitingCount);
  useEffect(() => setBadgeCount(isOn ? count : 0), [isOn, count]);
  useEffect(() => () => setBadgeCount(0), []);

  const latest = useRef({ isOn, i18n });
  useEffect(() => {
    latest.current = { isOn, i18n };
  });
  useEffect(() => {
    const memory = newNotificationMemory(Date.now());
    const look = () => {
      // What comes while notifications are off is not told later either.
      const items = newNotifications(memory, needsYouBoard.getSnapshot());
      const { isOn, i18n } = latest.current;
      if (isOn) for (const item of items) showNotification(notificationOf(item, i18n));
    };
    look();
    return needsYouBoard.subscribe(look);
  }, []);

  useEffect(
    () =>
      followBridge(bridgeOf(), windowPushes.onNotificationClick, ({ sessionId }) =>
        sessionId.startsWith("limit:") ? openNeedsYouAt(sessionId) : navigate(sessionChatHash(sessionId)),
      ),
    [],
  );
}

const notificationOf = (
  { kind, agent, chat, sessionId }: NotificationItem,
  { text }: Pick<ReturnType<typeof useI18n>, "text">,
): NotificationRequest => ({
  kind,
  title: text(NOTIFICATION_TITLE_KEYS[kind], { agent }),
  body: chat,
  sessionId,
});

function showNotification(request: NotificationRequest): void {
  if (featureOff("notifications") || !bridgeOf()?.notify) return;
  askBridge(bridgeOf(), windowRequests.notify, request).catch((error: unknown) =>
    reportHandledError(error, { site: "notifications.show" }),
  );
}

function setBadgeCount(count: number): void {
  if (!bridgeOf()?.setBadge) return;
  askBridge(bridgeOf(), windowRequests.setBadge, { count }).catch((error: unknown) =>
    reportHandledError(error, { site: "notifications.badge" }),
  );
}

/** Since when the Runtime writes to the person's phone by itself. */
const PHONE_NOTICES_API = 128;

/** Has the Runtime write to the person's phone in the language of the page. */
export function usePhoneNoticeLocale(): void {
  const { locale } = useI18n();
  const { account, phase } = useAccount();
  const client = useRuntimeClient();
  const isKnown = (useAppApi() ?? 0) >= PHONE_NOTICES_API;
  const owner = account && JSON.stringify([account.organization_id, account.user_id]);
  const id = owner ?? (phase === "signedOut" ? "local" : null);
  useEffect(() => {
    if (!client || id === null || !isKnown || featureOff("localHost")) return;
    const record = { collection: "phone_notice_locale" as const, id, value: { language: locale } };
    void client.call(recordTools.records_put, record);
  }, [client, id, isKnown, locale]);
}
