import type { WindowCommand } from "@mivo/shared/bridge/contract";
import { windowPushes, windowRequests } from "@mivo/shared/bridge/requests/window";
import { pushTo, registerChannel } from "../app/request-channel";
import type { HostChannels, HostPreferences, HostWindow, WindowEvents } from "../host";
import type { Zoom } from "./zoom";

/** Shows the window as soon as there is something to see in it. */
export function showWhenReady(window: HostWindow, maximize: boolean, onShown: () => void): void {
  const forget = window.on("ready-to-show", () => {
    forget();
    if (maximize) window.maximize();
    window.show();
    onShown();
  });
}

/** The window keeps its own title, whatever the page calls its document. */
export const pinWindowTitle = (window: HostWindow): void =>
  void window.on("page-title-updated", (event) => event.preventDefault());

/** The gesture or key that goes back elsewhere goes back in the page, too. */
export function attachWindowBack(window: HostWindow, platform: NodeJS.Platform): void {
  const { page } = window;
  const goBack = () => {
    if (page.canGoBack()) page.goBack();
  };
  if (platform === "darwin") window.on("swipe", (direction) => direction === "right" && goBack());
  if (platform === "win32") window.on("app-command", (command) => command === "browser-backward" && goBack());
}

const NATURAL_SCROLL_KEY = "com.apple.swipescrolldirection";
const NATURAL_SCROLL_NOTIFICATION = "SwipeScrollDirectionDidChangeNotification";

export type ScrollPreferences = Pick<
  HostPreferences,
  "registerDefaults" | "booleanDefault" | "onSystemNotification"
>;

const STATE_EVENTS = [
  "maximize",
  "unmaximize",
  "enter-full-screen",
  "leave-full-screen",
] as const satisfies (keyof WindowEvents)[];

/** Tells the page what it needs to draw the window's frame. Only macOS has scroll preferences. */
export function watchWindowState(window: HostWindow, zoom: Zoom, scrolling?: ScrollPreferences): void {
  const { page } = window;
  const push = () => {
    if (page.isDestroyed()) return;
    pushTo(page, windowPushes.onWindowState, {
      maximised: window.isMaximized(),
      fullScreen: window.isFullScreen(),
      zoom: zoom.factor(),
      ...(scrolling && { naturalScrolling: scrolling.booleanDefault(NATURAL_SCROLL_KEY) }),
    });
  };
  scrolling?.registerDefaults({ [NATURAL_SCROLL_KEY]: true });
  for (const event of STATE_EVENTS) window.on(event, push);
  zoom.onChange(push);
  page.on("did-finish-load", push);
  if (!scrolling) return;
  window.on("closed", scrolling.onSystemNotification(NATURAL_SCROLL_NOTIFICATION, push));
  window.on("focus", push);
}

function applyWindowControl(window: HostWindow, command: WindowCommand): void {
  if (command === "minimise") window.minimize();
  else if (command === "close") window.close();
  else if (window.isMaximized()) window.unmaximize();
  else window.maximize();
}

/** Middle of the page's title bar, which grows with the page but never shrinks below the buttons. */
const buttonPosition = (rail: boolean, zoom: number) => ({
  x: 20,
  y: ((rail ? 36 : 52) * Math.max(1, zoom) - 12) / 2,
});

/** Serves the buttons and the rail that the page draws in place of a window frame. */
export function registerWindowControlIpc(
  channels: HostChannels,
  window: HostWindow,
  platform: NodeJS.Platform,
  onRail?: (rail: boolean) => void,
  zoom?: Zoom,
): void {
  let hasRail = false;
  const placeTrafficLights = () => {
    if (platform === "darwin") window.setButtonPosition(buttonPosition(hasRail, zoom?.factor() ?? 1));
  };
  zoom?.onChange(placeTrafficLights);
  registerChannel(channels, windowRequests.windowControl, {
    handle: (command) => applyWindowControl(window, command),
  });
  registerChannel(channels, windowRequests.setRail, {
    handle({ rail }) {
      hasRail = rail;
      placeTrafficLights();
      onRail?.(rail);
    },
  });
}
