/*
 * Draws one notifications switch, in a web or a desktop form. A web notification host takes
 * precedence; without one, the desktop form appears unless the feature is off. The desktop switch
 * writes the person's settings, after asking for the system permission where the bridge offers
 * that. The web switch goes through the host, whose status picks the texts and whether it can be
 * used.
 */
import { useEffect } from "react";
import { bridgeOf, featureOff } from "../device/bridge";
import { changeMacPermissions } from "../device/mac-permissions";
import { useStore } from "../hooks/use-store";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { useSettings } from "../stores/records";
import { Switch } from "../ui/switch";
import { toggleErrorToast } from "../ui/toasts";
import { changeSettingsOrTell } from "./change";
import { settingsSaveToast } from "./save-notice";
import {
  useWebNotificationHost,
  type WebNotificationHost,
  type WebNotificationStatus,
} from "./web-notifications";

const TITLE = "settings.notifications.title";

export function NotificationsSetting() {
  const host = useWebNotificationHost();
  if (host) return <WebNotificationsSetting host={host} />;
  return featureOff("notifications") ? null : <DesktopNotificationsSetting />;
}

async function changeNotifications(notifications: boolean): Promise<void> {
  // Turning off needs no permission, and without macPermissions on the bridge there is none to
  // request. The operators short-circuit, so the request is made only when turning on with that
  // bridge present.
  const isAllowed =
    !notifications ||
    !bridgeOf()?.macPermissions ||
    (await changeMacPermissions({ action: "request", permission: "notifications" }));
  // Without permission the setting is not written, and the person gets the failed-save toast.
  if (isAllowed) await changeSettingsOrTell({ notifications });
  else settingsSaveToast(false);
}

function DesktopNotificationsSetting() {
  const { text } = useI18n();
  return (
    <Switch
      icon="bell"
      label={text(TITLE)}
      track={TITLE}
      checked={useSettings().notifications}
      onChange={(on) => void changeNotifications(on)}
    />
  );
}

interface StatusTexts {
  readonly short: MessageKey;
  /** What the person can do about it. */
  readonly long?: MessageKey;
  /**
   * Shows the description as a caption; on devices other than phones only "install" does so.
   */
  readonly isCaption?: boolean;
}

/**
 * One entry for each status, so a new status fails to compile until it has texts.
 */
const STATUS_TEXTS: Readonly<Record<WebNotificationStatus, StatusTexts>> = {
  loading: { short: "engines.status.loading" },
  on: { short: "settings.notifications.device.on" },
  off: { short: "settings.notifications.device.off" },
  waiting: { short: "settings.notifications.device.waiting" },
  blocked: {
    short: "settings.notifications.device.blocked",
    long: "settings.notifications.blocked.detail",
    isCaption: true,
  },
  revoked: {
    short: "settings.notifications.device.blocked",
    long: "settings.notifications.revoked.detail",
    isCaption: true,
  },
  unsupported: {
    short: "settings.notifications.device.noPush",
    long: "settings.notifications.noPush.detail",
    isCaption: true,
  },
  install: { short: "settings.notifications.iosHome.detail", isCaption: true },
};

/**
 * On a phone the long text, if there is one, becomes the description. Elsewhere the short one
 * stands there and the long one explains why the switch is disabled. So "blocked" reads as its
 * detail on a phone, but as the short text plus explanation on a computer. The switch works only
 * in the states "on" and "off".
 */
function WebNotificationsSetting({ host }: { readonly host: WebNotificationHost }) {
  const { text } = useI18n();
  const { status, phone } = useStore(host);
  useEffect(() => host.read(), [host]);
  const { short, long, isCaption = false } = STATUS_TEXTS[status];

  async function change(on: boolean): Promise<void> {
    const isDone = await host.set(on);
    // Null is neither success nor failure, so no toast is shown or changed.
    if (isDone === null) return;
    toggleErrorToast(
      isDone,
      { key: "settings.notifications.failed.title" },
      {
        detail: { key: "settings.notifications.failed.detail" },
        reportAlways: true,
        availableReadOnly: true,
        retry: () => void change(true),
      },
    );
  }
  return (
    <Switch
      icon="bell"
      label={text(TITLE)}
      track={TITLE}
      availableReadOnly
      checked={status === "on"}
      disabled={status !== "on" && status !== "off"}
      description={text((phone && long) || short)}
      descriptionCaption={isCaption && (phone || status === "install")}
      {...(!phone && long && { disabledExplanation: text(long) })}
      onChange={(on) => void change(on)}
    />
  );
}
