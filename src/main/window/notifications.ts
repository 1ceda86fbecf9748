import { NOTIFICATION_CLICK_CHANNEL } from "@mivo/shared/bridge/channels";
import type { NotificationClick, NotificationRequest } from "@mivo/shared/bridge/desktop";
import { windowRequests } from "@mivo/shared/bridge/requests/window";
import { registerChannel } from "../app/request-channel";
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
      window.page.send(NOTIFICATION_CLICK_CHANNEL, { sessionId } satisfies NotificationClick);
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
