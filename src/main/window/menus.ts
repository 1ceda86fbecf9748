import type { MenuCommand } from "@mivo/shared/bridge/contract";
import type { ShellLabels } from "../app/messages";
import type { MenuItem, MenuRole } from "../host";
import type { ZoomAction } from "./zoom";

const separator: MenuItem = { type: "separator" };
const role = (name: MenuRole, label: string): MenuItem => ({ type: "role", role: name, label });
const submenu = (label: string, items: readonly MenuItem[]): MenuItem => ({ type: "submenu", label, items });

/** What the labels of the macOS menu depend on beside the language. */
interface MacMenuState {
  readonly sidebarHidden: boolean;
  readonly fullScreen: boolean;
}

export function buildMacMenu(
  labels: ShellLabels,
  { sidebarHidden, fullScreen }: MacMenuState,
  sendCommand: (command: MenuCommand) => void,
  applyZoom: (action: ZoomAction) => void,
): readonly MenuItem[] {
  const command = (label: string, name: MenuCommand, accelerator?: string): MenuItem => ({
    type: "command",
    label,
    ...(accelerator && { accelerator }),
    click: () => sendCommand(name),
  });
  const zoom = (label: string, action: ZoomAction, accelerator: string, visible = true): MenuItem => ({
    type: "command",
    label,
    accelerator,
    ...(!visible && { visible }),
    click: () => applyZoom(action),
  });
  return [
    submenu(labels.appName, [
      command(labels.about, "about"),
      separator,
      command(labels.settings, "settings", "Command+,"),
      separator,
      role("hide", labels.hide),
      role("hide-others", labels.hideOthers),
      role("unhide", labels.showAll),
      separator,
      role("quit", labels.quit),
    ]),
    submenu(labels.fileTitle, [
      command(labels.newChat, "newChat", "CommandOrControl+N"),
      command(labels.newProject, "newProject"),
      separator,
      role("close", labels.closeWindow),
    ]),
    submenu(labels.editTitle, [
      role("undo", labels.undo),
      role("redo", labels.redo),
      separator,
      role("cut", labels.cut),
      role("copy", labels.copy),
      role("paste", labels.paste),
      role("select-all", labels.selectAll),
    ]),
    submenu(labels.viewTitle, [
      command(sidebarHidden ? labels.showSidebar : labels.hideSidebar, "toggleSidebar", "Command+Control+S"),
      separator,
      zoom(labels.actualSize, "reset", "CommandOrControl+0"),
      zoom(labels.zoomIn, "in", "CommandOrControl+Plus"),
      // The same key without Shift.
      zoom(labels.zoomIn, "in", "CommandOrControl+=", false),
      zoom(labels.zoomOut, "out", "CommandOrControl+-"),
      separator,
      role("toggle-full-screen", fullScreen ? labels.exitFullScreen : labels.enterFullScreen),
    ]),
    submenu(labels.windowTitle, [
      role("minimize", labels.minimise),
      role("zoom", labels.zoom),
      separator,
      role("front", labels.bringAllToFront),
    ]),
    submenu(labels.helpTitle, [
      command(labels.help, "help"),
      command(labels.reportProblem, "reportProblem", "CommandOrControl+Shift+B"),
      command(labels.sendFeedback, "sendFeedback"),
    ]),
  ];
}

interface MenuController {
  setLabels(labels: ShellLabels): void;
  setSidebarHidden(hidden: boolean): void;
  setFullScreen(fullScreen: boolean): void;
}

/** Keeps the macOS menu in step with language, sidebar and window. */
export function createMenuController(
  labels: ShellLabels,
  sendCommand: (command: MenuCommand) => void,
  applyZoom: (action: ZoomAction) => void,
  install: (menu: readonly MenuItem[]) => void,
): MenuController {
  let current = { labels, sidebarHidden: false, fullScreen: false };
  const change = (part: Partial<typeof current>) => {
    current = { ...current, ...part };
    install(buildMacMenu(current.labels, current, sendCommand, applyZoom));
  };
  change({});
  return {
    setLabels: (next) => change({ labels: next }),
    setSidebarHidden: (sidebarHidden) => change({ sidebarHidden }),
    setFullScreen: (fullScreen) => change({ fullScreen }),
  };
}

/** Every key that enlarges or shrinks the page, on whatever keyboard. */
const ZOOM_ACCELERATORS: readonly (readonly [ZoomAction, string])[] = [
  ["reset", "CommandOrControl+0"],
  ["reset", "CommandOrControl+num0"],
  ["in", "CommandOrControl+Plus"],
  ["in", "CommandOrControl+="],
  ["in", "CommandOrControl+Shift+Plus"],
  ["in", "CommandOrControl+numadd"],
  ["out", "CommandOrControl+-"],
  ["out", "CommandOrControl+Shift+-"],
  ["out", "CommandOrControl+numsub"],
];

/** Windows and Linux: the window shows no menu bar, but the keys of this menu work. */
export function buildViewMenu(
  labels: ShellLabels,
  platform: NodeJS.Platform,
  applyZoom: (action: ZoomAction) => void,
): readonly MenuItem[] {
  const names: Readonly<Record<ZoomAction, string>> = {
    reset: labels.actualSize,
    in: labels.zoomIn,
    out: labels.zoomOut,
  };
  // Not every Linux desktop shows a tray, from which to quit.
  const quit: MenuItem = {
    type: "role",
    role: "quit",
    label: labels.quit,
    accelerator: "CommandOrControl+Q",
  };
  return [
    ...(platform === "linux" ? [submenu(labels.fileTitle, [quit])] : []),
    submenu(labels.viewTitle, [
      { type: "role", role: "reload", label: "Reload", accelerator: "CommandOrControl+R" },
      ...ZOOM_ACCELERATORS.map(
        ([action, accelerator]): MenuItem => ({
          type: "command",
          label: names[action],
          accelerator,
          click: () => applyZoom(action),
        }),
      ),
    ]),
  ];
}
