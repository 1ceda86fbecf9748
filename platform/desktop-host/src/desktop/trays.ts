import type { HostTray, HostTrays, MenuItem } from "../../../../src/main/host";
import { createEmitter } from "../events";
import type { Desk } from "./desk";
import { describeMenu } from "./menus";

export interface Trays extends HostTrays {
  /** Clicks the icon that was put up last. */
  click(): void;
  menu(): readonly MenuItem[];
}

interface Icon {
  readonly click: () => void;
  toolTip: string;
  menu: readonly MenuItem[];
}

export function createTrays(desk: Desk): Trays {
  const icons: Icon[] = [];

  const publish = () =>
    desk.change({ trays: icons.map(({ toolTip, menu }) => ({ toolTip, menu: describeMenu(menu) })) });

  const last = () => {
    const icon = icons.at(-1);
    if (!icon) throw new Error("The application has no tray icon");
    return icon;
  };

  return {
    create() {
      const events = createEmitter<{ click: [] }>();
      const icon: Icon = { click: () => events.emit("click"), toolTip: "", menu: [] };
      icons.push(icon);
      publish();
      const tray: HostTray = {
        on: events.on,
        setToolTip(text) {
          icon.toolTip = text;
          publish();
        },
        setMenu(items) {
          icon.menu = items;
          publish();
        },
        destroy() {
          icons.splice(icons.indexOf(icon), 1);
          publish();
        },
      };
      return tray;
    },
    click: () => last().click(),
    menu: () => last().menu,
  };
}
