import type { MenuRole } from "../../../../src/main/host";
import type { Windows } from "../window/windows";
import type { App } from "./app";

/** What the system does for every application when a menu item with a role is pressed. */
export function createMenuRoles(app: App, windows: Windows): (role: MenuRole) => void {
  const window = () => windows.focused() ?? windows.all()[0];
  const edit = (command: string) => () => window()?.page.edit(command);
  const roles: Record<MenuRole, () => void> = {
    hide: () => window()?.hide(),
    // The windows of other programs are theirs.
    "hide-others": () => {},
    unhide: () => window()?.show(),
    quit: app.quit,
    close: () => window()?.close(),
    undo: edit("undo"),
    redo: edit("redo"),
    cut: edit("cut"),
    copy: edit("copy"),
    paste: edit("paste"),
    "select-all": edit("selectAll"),
    reload: () => window()?.page.reload(),
    "toggle-full-screen": () => window()?.setFullScreen(!window()?.isFullScreen()),
    minimize: () => window()?.minimize(),
    zoom: () => (window()?.isMaximized() ? window()?.unmaximize() : window()?.maximize()),
    front: () => window()?.show(),
  };
  return (role) => roles[role]();
}
