import type { MenuCommand } from "@mivo/shared/bridge/contract";
import { appRequests } from "@mivo/shared/bridge/requests/app";
import { windowPushes, windowRequests } from "@mivo/shared/bridge/requests/window";
import { setCurrentLocale } from "../app/locale";
import { type ShellLabels, shellLabels } from "../app/messages";
import { pushTo, registerChannel } from "../app/request-channel";
import type { DesktopHost, HostWindow } from "../host";
import { BADGE_SIZE, drawBadgeBitmap } from "./badge";
import { guardWindowClose } from "./close-guard";
import { registerWindowControlIpc, type ScrollPreferences, watchWindowState } from "./controls";
import { focusWindow } from "./focus";
import { buildViewMenu, createMenuController } from "./menus";
import { registerNotificationIpc } from "./notifications";
import { createTray, trayImage, trayLabels } from "./tray";
import type { Zoom } from "./zoom";

export interface ShellOptions {
  readonly host: Pick<
    DesktopHost,
    "app" | "channels" | "windows" | "menus" | "trays" | "notifications" | "images"
  >;
  readonly platform: NodeJS.Platform;
  readonly window: HostWindow;
  readonly zoom: Zoom;
  /** macOS only. */
  readonly scrolling?: ScrollPreferences | undefined;
  readonly resourceFolder: string;
  /** The window is to be maximised when the person first brings it up. */
  readonly maximizeOnFirstOpen: boolean;
  readonly isQuitting: () => boolean;
  readonly isFirstRunDone: () => Promise<boolean>;
  readonly setLoginItem: (openAtLogin: boolean) => Promise<void>;
  readonly onPersonLeft: (listener: () => void) => void;
}

/** Gives the window its surroundings: menus, tray, notifications, badge, and what closing it means. */
export function startDesktopShell(options: ShellOptions): void {
  const { host, platform, window, zoom, scrolling, isFirstRunDone } = options;
  const { app, channels } = host;
  let labels = shellLabels("en");
  watchWindowState(window, zoom, scrolling);
  window.page.on("zoom-gesture", zoom.apply);

  const relabelMenu = installMenu(options, labels);

  registerChannel(channels, appRequests.appVersion, { handle: () => app.version });
  registerChannel(channels, windowRequests.setLoginItem, {
    handle: ({ openAtLogin }) => options.setLoginItem(openAtLogin),
  });

  const { notify, refreshBadge, withdraw } = registerNotificationIpc(window, channels, host.notifications, {
    platform,
    setBadgeCount: app.setBadgeCount,
    setOverlayIcon: window.setOverlayIcon,
    overlay: (count) =>
      host.images.fromBitmap(drawBadgeBitmap(count), { width: BADGE_SIZE, height: BADGE_SIZE }),
    labels: () => labels,
  });

  options.onPersonLeft(() => {
    withdraw();
    window.page.forgetHistory();
  });

  let wasToldOfHiding = false;
  guardWindowClose(window, {
    isQuitting: options.isQuitting,
    isFirstRunDone,
    quit: app.quit,
    onHide() {
      if (!wasToldOfHiding) notify({ title: labels.hiddenTitle, body: labels.hiddenBody });
      wasToldOfHiding = true;
    },
  });

  let maximizeNext = options.maximizeOnFirstOpen;
  window.on("show", () => {
    if (maximizeNext) window.maximize();
    maximizeNext = false;
  });
  const activate = () => {
    if (!options.isQuitting() && !window.isDestroyed()) focusWindow(window);
  };
  app.on("activate", activate);
  const image = trayImage(host.images, options.resourceFolder);
  const relabelTray = createTray(host.trays, image, trayLabels(labels), { open: activate, quit: app.quit });

  registerChannel(channels, windowRequests.setLocale, {
    handle({ locale }) {
      setCurrentLocale(locale);
      labels = shellLabels(locale);
      relabelMenu(labels);
      relabelTray(trayLabels(labels));
      refreshBadge();
    },
  });
}

/** Gives what changes the menu's language. Only macOS shows a menu at all. */
function installMenu(options: ShellOptions, labels: ShellLabels): (labels: ShellLabels) => void {
  const { host, platform, window, zoom } = options;
  const { setApplicationMenu } = host.menus;
  if (platform !== "darwin") {
    setApplicationMenu(buildViewMenu(labels, platform, zoom.apply));
    registerWindowControlIpc(host.channels, window, platform);
    return () => {};
  }
  const sendCommand = (command: MenuCommand) => {
    for (const { page } of host.windows.all()) pushTo(page, windowPushes.onMenuCommand, command);
  };
  const menu = createMenuController(labels, sendCommand, zoom.apply, setApplicationMenu);
  window.on("enter-full-screen", () => menu.setFullScreen(true));
  window.on("leave-full-screen", () => menu.setFullScreen(false));
  registerWindowControlIpc(host.channels, window, platform, menu.setSidebarHidden, zoom);
  return menu.setLabels;
}
