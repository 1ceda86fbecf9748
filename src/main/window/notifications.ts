import type { NotificationRequest } from "@mivo/shared/bridge/desktop";
import { windowPushes, windowRequests } from "@mivo/shared/bridge/requests/window";
import { pushTo, registerChannel } from "../app/request-channel";
import type { HostChannels, HostNotification, HostNotifications, HostWindow } from "../host";
import { applyBadgeCount, type BadgeServices } from "./badge";
import { focusWindow, isWindowActive } from "./focus";

/** Serves notifications and the badge. Gives what draws the badge again, in another language for example. */
export function registerNotificationIpc(
  window: HostWindow,
  channels: HostChannels,
  notifications: HostNotifications,
  badge: BadgeServices,
): { readonly refreshBadge: () => void } {
  /** Held while they show: a notification that nobody holds may lose its click. */
  const shown = new Set<HostNotification>();
  let count = 0;

  const show = ({ title, body, sessionId }: NotificationRequest) => {
    const notification = notifications.create({ title, body });
    shown.add(notification);
    notification.on("close", () => shown.delete(notification));
    notification.on("click", () => {
      shown.delete(notification);
      if (window.isDestroyed()) return;
      focusWindow(window);
      pushTo(window.page, windowPushes.onNotificationClick, { sessionId });
    });
    notification.show();
  };

  registerChannel(channels, windowRequests.notify, {
    handle(request) {
      // Whoever looks at the window sees it there.
      if (!isWindowActive(window) && notifications.isSupported()) show(request);
    },
  });
  registerChannel(channels, windowRequests.setBadge, {
    handle(request) {
      count = request.count;
      applyBadgeCount(badge, count);
    },
  });
  return { refreshBadge: () => applyBadgeCount(badge, count) };
}
