import type { HostNotification, HostNotifications } from "../host";
import type { ComputerUseTexts } from "./texts";

/** The session that asks over a channel: the one is made from the other. */
const sessionOfChannel = (channel: string): string => `ses_${channel}`;

/**
 * Tells the person that a coworker uses the computer, for as long as they do: Mivo's own window may lie behind others.
 * Who clicks there stops them.
 */
export function createUseSign(
  notifications: HostNotifications,
  text: ComputerUseTexts,
  stop: (session: string) => void,
) {
  let shown: { readonly channel: string; readonly notification: HostNotification | null } | null = null;

  function end(channel?: string): void {
    if (!shown || (channel !== undefined && shown.channel !== channel)) return;
    shown.notification?.close();
    shown = null;
  }

  return {
    end,
    begin(channel: string): void {
      if (shown?.channel === channel) return;
      end();
      const words = { title: text("chat.computerUse.inUse"), body: text("chat.computerUse.inUseBody") };
      const notification = notifications.isSupported() ? notifications.create(words) : null;
      notification?.on("click", () => stop(sessionOfChannel(channel)));
      notification?.show();
      shown = { channel, notification };
    },
  };
}
