import { openBus, sessionBusAddress } from "@mivo/node/dbus";
import { escapeHtml } from "@mivo/shared/values/escape-html";

const SERVICE = "org.freedesktop.Notifications";
const SERVER = [SERVICE, "/org/freedesktop/Notifications", SERVICE] as const;
/** What the desktop calls a click on the notification itself. */
const CLICK = "default";

interface NoticeOptions {
  readonly environment: NodeJS.ProcessEnv;
  readonly name: string;
  /** File of the application's picture. */
  readonly icon: string;
  /** The application in the desktop's list of programs: the person has settings for it there. */
  readonly entry: () => string;
  readonly onEnd: (how: "click" | "close", id: number) => void;
}

/** Notifications in the application's name, as the desktop shows those of all programs. Chromium would show them in its own. */
export function createDesktopNotices({ environment, name, icon, entry, onEnd }: NoticeOptions) {
  /** The desktop's numbers of those that are shown, by ours; null where it shows none. */
  const numbers = new Map<number, Promise<number | null>>();
  let server: ReturnType<typeof connect> | null = null;

  const hear = async (how: "click" | "close", number: unknown) => {
    for (const [id, own] of numbers) if ((await own) === number) onEnd(how, id);
  };
  const connect = async () => {
    const address = sessionBusAddress(environment);
    if (address === null) throw new Error("There is no desktop to ask");
    const bus = await openBus(address);
    bus.closed.then(() => {
      server = null;
    });
    try {
      const [abilities] = await bus.call(...SERVER, "GetCapabilities");
      await bus.listen(`type='signal',interface='${SERVICE}'`, ({ member, values: [number, action] }) => {
        if (member === "NotificationClosed") void hear("close", number);
        if (member === "ActionInvoked" && action === CLICK) void hear("click", number);
      });
      return { bus, readsMarkup: (abilities as readonly string[]).includes("body-markup") };
    } catch (error) {
      bus.close();
      throw error;
    }
  };

  const notify = async (title: string, body: string): Promise<number> => {
    server ??= connect();
    const { bus, readsMarkup } = await server;
    const text = readsMarkup ? escapeHtml(body) : body;
    const hints = [["desktop-entry", ["s", entry()]]];
    const notice = [name, 0, icon, title, text, [CLICK, ""], hints, -1];
    const [number] = await bus.call(...SERVER, "Notify", "susssasa{sv}i", notice);
    return Number(number);
  };

  return {
    /** Gives whether the desktop shows it. */
    async show(id: number, title: string, body: string): Promise<boolean> {
      const number = notify(title, body).catch(() => null);
      numbers.set(id, number);
      return (await number) !== null;
    },
    /** Gives whether the desktop has shown it. */
    async close(id: number): Promise<boolean> {
      const number = await numbers.get(id);
      numbers.delete(id);
      if (!number || !server) return false;
      const { bus } = await server;
      // The person may have closed it before.
      await bus.call(...SERVER, "CloseNotification", "u", [number]).catch(() => {});
      return true;
    },
  };
}
