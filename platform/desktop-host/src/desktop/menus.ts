import type { HostMenus, MenuItem, MenuRole } from "../../../../src/main/host";
import type { MenuEntry } from "../control/control-protocol";
import type { Desk } from "./desk";

/** A menu as a person sees it. */
export function describeMenu(items: readonly MenuItem[]): readonly MenuEntry[] {
  return items.flatMap<MenuEntry>((item) => {
    if (item.type === "separator" || (item.type === "command" && item.visible === false)) return [];
    if (item.type === "submenu") return [{ label: item.label, items: describeMenu(item.items) }];
    const { label, accelerator } = item;
    return [accelerator ? { label, accelerator } : { label }];
  });
}

/** The application menu, and how the items of any menu are pressed. */
export interface Menus extends HostMenus {
  press(items: readonly MenuItem[], path: readonly string[]): void;
  pressApplicationMenu(path: readonly string[]): void;
  pressAccelerator(accelerator: string): void;
  accelerators(): readonly string[];
}

type Pressable = Extract<MenuItem, { type: "command" | "role" }>;

export function createMenus(desk: Desk, perform: (role: MenuRole) => void, onChange: () => void): Menus {
  let menu: readonly MenuItem[] = [];

  const pressItem = (item: Pressable) => {
    if (item.type === "role") perform(item.role);
    else if (item.enabled !== false) item.click();
  };
  const withAccelerator = () => pressableItems(menu).filter(({ accelerator }) => accelerator);

  const menus: Menus = {
    setApplicationMenu(items) {
      menu = items;
      desk.change({ menu: describeMenu(items) });
      onChange();
    },
    press: (items, path) => pressItem(findItem(items, path)),
    pressApplicationMenu: (path) => menus.press(menu, path),
    pressAccelerator(accelerator) {
      const item = withAccelerator().find((entry) => entry.accelerator === accelerator);
      if (item) pressItem(item);
    },
    accelerators: () => withAccelerator().flatMap(({ accelerator }) => accelerator ?? []),
  };
  return menus;
}

/** Every item that can be pressed, at whatever depth. */
function pressableItems(items: readonly MenuItem[]): readonly Pressable[] {
  return items.flatMap((item) => {
    if (item.type === "separator") return [];
    return item.type === "submenu" ? pressableItems(item.items) : [item];
  });
}

/** The item that the labels lead to. */
function findItem(items: readonly MenuItem[], [label, ...rest]: readonly string[]): Pressable {
  for (const item of items) {
    if (item.type === "separator" || item.label !== label) continue;
    if (item.type === "submenu") return findItem(item.items, rest);
    if (rest.length === 0 && !(item.type === "command" && item.visible === false)) return item;
  }
  throw new Error(`The menu has no item "${label}"`);
}
