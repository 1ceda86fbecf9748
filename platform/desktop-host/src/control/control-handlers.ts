import type { App } from "../desktop/app";
import type { Desk } from "../desktop/desk";
import type { Dialogs } from "../desktop/dialogs";
import type { Menus } from "../desktop/menus";
import type { Notifications } from "../desktop/notifications";
import type { Power } from "../desktop/system";
import type { Trays } from "../desktop/trays";
import { ask } from "../events";
import type { Windows } from "../window/windows";
import type { ControlHandlers } from "./control-server";

interface ControlledParts {
  readonly app: App;
  readonly desk: Desk;
  readonly windows: Windows;
  readonly menus: Menus;
  readonly trays: Trays;
  readonly notifications: Notifications;
  readonly dialogs: Dialogs;
  readonly power: Power;
  readonly setOnline: (online: boolean) => void;
  readonly devtools: () => Promise<string | null>;
}

/** Each command does what the person would do; nothing here has a way of its own into the application. */
export function createControlHandlers(parts: ControlledParts): ControlHandlers {
  const { app, desk, windows, menus, trays, notifications, dialogs, power } = parts;
  const window = () => {
    const [first] = windows.all();
    if (!first) throw new Error("No window is open");
    return first;
  };
  const endNotification = (how: "click" | "close", id?: number) => {
    if (!notifications.end(how, id)) throw new Error("There is no such notification");
  };
  return {
    state: async () => ({ ...desk.read(), devtools: await parts.devtools() }),
    "request-as": ({ frame: url, channel, payload }) => {
      const { page } = window();
      const frame = page.frames().find((entry) => entry.url === url);
      if (!frame) throw new Error(`No frame shows ${url}`);
      return page.requestAs(frame, channel, payload);
    },
    screenshot: async () => (await window().page.screenshot()).toString("base64"),
    window: ({ do: deed }) => window().command(deed),
    "press-menu": ({ path }) => menus.pressApplicationMenu(path),
    "press-tray": ({ path } = {}) => (path ? menus.press(trays.menu(), path) : trays.click()),
    "click-notification": ({ id } = {}) => endNotification("click", id),
    "close-notification": ({ id } = {}) => endNotification("close", id),
    "answer-message": ({ id, button }) => dialogs.answerMessage(button, id),
    "answer-open": ({ id, paths }) => dialogs.answerOpen(paths, id),
    drop: ({ paths, x, y }) => window().page.drop(paths, x, y),
    "write-clipboard": ({ text }) => desk.change({ clipboard: text }),
    activate: () => app.events.emit("activate"),
    "open-url": ({ url }) => void ask((event) => app.events.emit("open-url", event, url)),
    power: ({ event }) => power.tell(event),
    presence: ({ presence }) => power.notice(presence),
    online: ({ online }) => parts.setOnline(online),
    // Once the answer is on its way.
    quit: () => void setImmediate(app.quit),
  };
}
