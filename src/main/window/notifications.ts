import { windowPushes, windowRequests } from "@mivo/shared/bridge/requests/window";
import { pushTo, registerChannel } from "../app/request-channel";
import type { HostChannels, HostNotification, HostNotifications, HostWindow } from "../host";
import { applyBadgeCount, type BadgeServices } from "./badge";
import { focusWindow, isWindowActive } from "./focus";

interface Notifier {
  notify(text: { readonly title: string; readonly body: string }, onClick?: () => void): void;
  /** Draws the badge again, in another language for example. */
  refreshBadge(): void;
  /** Takes back all that was told, and tells nothing more for the page that is there now. */
  withdraw(): void;
}

/** Serves notifications and the badge. */
export function registerNotificationIpc(
  window: HostWindow,
  channels: HostChannels,
  notifications: HostNotifications,
  badge: BadgeServices,
): Notifier {
  /** Held while they show: a notification that nobody holds may lose its click. */
  const shown = new Set<HostNotification>();
  let count = 0;
  let isOver = false;
  window.page.on("did-finish-load", () => {
    isOver = false;
  });
  const setBadge = (next: number) => {
    count = next;
    applyBadgeCount(badge, count);
  };

  const notify: Notifier["notify"] = ({ title, body }, onClick) => {
    if (!notifications.isSupported()) return;
    const notification = notifications.create({ title, body });
    shown.add(notification);
    notification.on("close", () => shown.delete(notification));
    notification.on("click", () => {
      shown.delete(notification);
      if (window.isDestroyed()) return;
      focusWindow(window);
      onClick?.();
    });
    notification.show();
  };

  registerChannel(channels, windowRequests.notify, {
    async handle(request) {
      // Whoever looks at the window sees it there.
      if (isOver || (await isWindowActive(window)) || isOver) return;
      const { sessionId } = request;
      notify(request, () => pushTo(window.page, windowPushes.onNotificationClick, { sessionId }));
    },
  });
  registerChannel(channels, windowRequests.setBadge, {
    handle(request) {
      if (!isOver) setBadge(request.count);
    },
  });
  return {
    notify,
    refreshBadge: () => setBadge(count),
    withdraw() {
      isOver = true;
      setBadge(0);
      for (const notification of shown) notification.close();
      shown.clear();
    },
  };
}
