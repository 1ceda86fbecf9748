import { windowPushes, windowRequests } from "@mivo/shared/bridge/requests/window";
import { pushTo, registerChannel } from "../app/request-channel";
import type { HostChannels, HostNotification, HostNotifications, HostWindow } from "../host";
import { applyBadgeCount, type BadgeServices } from "./badge";
import { focusWindow, isWindowActive } from "./focus";

interface Notifier {
  notify(text: { readonly title: string; readonly body: string }, onClick?: () => void): void;
  /** Draws the badge again, in another language for example. */
  refreshBadge(): void;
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
    handle(request) {
      // Whoever looks at the window sees it there.
      if (isWindowActive(window)) return;
      const { sessionId } = request;
      notify(request, () => pushTo(window.page, windowPushes.onNotificationClick, { sessionId }));
    },
  });
  registerChannel(channels, windowRequests.setBadge, {
    handle(request) {
      count = request.count;
      applyBadgeCount(badge, count);
    },
  });
  return { notify, refreshBadge: () => applyBadgeCount(badge, count) };
}
