import type { HostNotification, HostNotifications } from "../../../src/main/host";
import type { Desk } from "./desk";
import { createEmitter, type Emitter } from "./events";
import type { ExtensionApi } from "./extension-messages";

export interface Notifications extends HostNotifications {
  /** The person clicked or closed one; without an id the oldest that is shown. */
  end(how: "click" | "close", id?: number): void;
}

/** Notifications are kept where they can be read, and shown by Chromium where there is a display. */
export function createNotifications(
  desk: Desk,
  display: Pick<ExtensionApi, "showNotification" | "closeNotification">,
): Notifications {
  const shown = new Map<number, Emitter<{ click: []; close: [] }>>();
  let lastId = 0;

  const remove = (id: number) => {
    shown.delete(id);
    desk.change({ notifications: desk.read().notifications.filter((entry) => entry.id !== id) });
  };

  return {
    isSupported: () => true,
    create({ title, body }): HostNotification {
      const events = createEmitter<{ click: []; close: [] }>();
      lastId += 1;
      const id = lastId;
      return {
        on: events.on,
        show() {
          if (shown.has(id)) return;
          shown.set(id, events);
          desk.change({ notifications: [...desk.read().notifications, { id, title, body }] });
          display.showNotification(String(id), title, body);
        },
        close() {
          if (!shown.has(id)) return;
          remove(id);
          display.closeNotification(String(id));
          events.emit("close");
        },
      };
    },
    end(how, id = [...shown.keys()][0]) {
      const events = id === undefined ? undefined : shown.get(id);
      if (id === undefined || !events) throw new Error("There is no such notification");
      remove(id);
      display.closeNotification(String(id));
      events.emit(how);
    },
  };
}
