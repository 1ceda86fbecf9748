import { useEffect } from "react";
import { featureOff } from "../../device/bridge";
import { useSignedOutEngines } from "../../engines/status/use-rows";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { useNeedsYouBoard } from "../../needs-you/board";
import type { Route } from "../../router/parse-route";
import { useRoute } from "../../router/router";
import { useWebConnectionProblem } from "../../runtime/computer-presence";
import { findChat, useCoworkers, useProjects } from "../../stores/records";
import { useReadOnly } from "../../ui/read-only";

// In a browser, the tab says where the person is and how much waits for them.

export const WEB_TITLE_KEYS: Readonly<Partial<Record<Route["name"], MessageKey>>> = {
  "needs-you": "needsYou.title",
  new: "newChat.title",
  "personal-new": "newChat.title",
  coworkers: "coworkers.title",
  marketplace: "marketplace.title",
  "marketplace-detail": "marketplace.title",
  activity: "activity.title",
  engines: "engines.title",
  settings: "settings.title",
  "settings-report": "settings.title",
  "settings-about": "settings.title",
};

export function windowTitle(count: number, screen: string | undefined, product: string): string {
  const place = screen ? `${screen} · ${product}` : product;
  return count > 0 ? `(${count}) ${place}` : place;
}

function useScreenTitle(): string | undefined {
  const { text } = useI18n();
  const route = useRoute();
  const coworkers = useCoworkers();
  const projects = useProjects();
  const problem = useWebConnectionProblem();
  const showsCopy = useReadOnly();
  if (problem && !showsCopy)
    return text(problem.lastSeen === undefined ? "web.connect.title" : "web.offline.title");
  if (route.name === "chat") {
    const coworkerId = findChat(route.sessionId)?.value.coworker_id;
    return coworkers.find(({ id }) => id === coworkerId)?.value.name;
  }
  if (route.name === "project") return projects.find(({ id }) => id === route.projectId)?.value.name;
  const key = WEB_TITLE_KEYS[route.name];
  return key && text(key);
}

/** The desktop has its own ways to say so. */
export function useWindowTitleAndBadge(): void {
  const isWeb = featureOff("notifications");
  const { text } = useI18n();
  const waiting = useNeedsYouBoard(({ model }) => model.needsYouCount);
  const count = waiting + useSignedOutEngines().length;
  const product = text("common.productName");
  const title = windowTitle(count, useScreenTitle(), product);
  useEffect(() => {
    if (!isWeb) return;
    document.title = title;
    return () => {
      document.title = product;
    };
  }, [isWeb, title, product]);
  useEffect(() => {
    if (!isWeb || count === 0) return;
    // A browser that shows no badge, or may not, says nothing that the tab does not say too.
    void navigator.setAppBadge?.(count).catch(() => {});
    return () => void navigator.clearAppBadge?.().catch(() => {});
  }, [isWeb, count]);
}
