import type { HostNotification, HostNotifications } from "../../../../src/main/host";
import { createEmitter, type Emitter } from "../events";
import type { Desk } from "./desk";

/** Where the person sees them, if anywhere. */
interface NotificationDisplay {
  show(id: number, title: string, body: string): void;
  close(id: number): void;
}

export interface Notifications extends HostNotifications {
  /** The person clicked or closed one; without an id the oldest. Gives whether it was still shown. */
  end(how: "click" | "close", id?: number): boolean;
}

/** Notifications are kept where they can be read, and shown by the desktop or Chromium where there is a display. */
export function createNotifications(desk: Desk, display: NotificationDisplay): Notifications {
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
          display.show(id, title, body);
        },
        close() {
          if (!shown.has(id)) return;
          remove(id);
          display.close(id);
          events.emit("close");
        },
      };
    },
    end(how, id = [...shown.keys()][0]) {
      const events = id === undefined ? undefined : shown.get(id);
      if (id === undefined || !events) return false;
      remove(id);
      display.close(id);
      events.emit(how);
      return true;
    },
  };
}
