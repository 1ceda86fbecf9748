import type { ExtensionApi, ExtensionEvent } from "../browser/extension-messages";
import { toBase64 } from "../window/values";

/** The few parts of the browser's extension interface that are used here. */
interface ChromeEvent<Args extends unknown[]> {
  addListener(listener: (...args: Args) => void): void;
}
interface ZoomChange {
  readonly tabId: number;
  readonly oldZoomFactor: number;
  readonly newZoomFactor: number;
}
declare const chrome: {
  readonly tabs: {
    getZoom(tab: number): Promise<number>;
    setZoom(tab: number, factor: number): Promise<void>;
    readonly onZoomChange: ChromeEvent<[ZoomChange]>;
  };
  readonly settingsPrivate: {
    getDefaultZoom(): Promise<number>;
    setDefaultZoom(factor: number): Promise<boolean>;
  };
  readonly windows: {
    create(options: object): Promise<unknown>;
    getAll(): Promise<{ readonly type: string; readonly focused: boolean }[]>;
    readonly onBoundsChanged: ChromeEvent<[unknown]>;
  };
  readonly idle: {
    setDetectionInterval(seconds: number): void;
    readonly onStateChanged: ChromeEvent<[state: "active" | "idle" | "locked"]>;
  };
  readonly notifications: {
    create(id: string, options: object): Promise<string>;
    clear(id: string): Promise<boolean>;
    readonly onClicked: ChromeEvent<[id: string]>;
    readonly onClosed: ChromeEvent<[id: string]>;
  };
};
/** The binding over which the host hears of events. */
declare function mivoTell(text: string): void;

/** After that long without a key or a movement the person counts as away. */
const IDLE_SECONDS = 300;
/** A notification must have a picture: one clear dot. */
const NO_PICTURE =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAAC0lEQVR4nGNgAAIAAAUAAXpeqz8AAAAASUVORK5CYII=";

const tell = (...event: ExtensionEvent) => mivoTell(JSON.stringify(event));

chrome.windows.onBoundsChanged.addListener(() => tell("placed"));
chrome.idle.setDetectionInterval(IDLE_SECONDS);
chrome.idle.onStateChanged.addListener((state) => tell("presence", state));
chrome.notifications.onClicked.addListener((id) => tell("notification-clicked", id));
chrome.notifications.onClosed.addListener((id) => tell("notification-closed", id));
/** Whether the page has the size of all pages, as the host gives it. */
const isAsAll = async (tab: number): Promise<boolean> =>
  Math.abs((await chrome.tabs.getZoom(tab)) - (await chrome.settingsPrivate.getDefaultZoom())) < 0.01;
chrome.tabs.onZoomChange.addListener(async ({ tabId, oldZoomFactor, newZoomFactor }) => {
  // The host may be giving the next size by now, also between the two answers.
  if ((await isAsAll(tabId)) || (await isAsAll(tabId))) return;
  // The person's doing, in a frame that has just gone or keeps its events to itself. The host is to give all pages another
  // size, not this one alone.
  await chrome.tabs.setZoom(tabId, 0);
  tell("zoomed", newZoomFactor > oldZoomFactor ? "in" : "out");
});

const api: ExtensionApi = {
  async setZoom(factor) {
    // Each page follows this. Chromium would tell of a change of one page's size, in a bubble over it.
    await chrome.settingsPrivate.setDefaultZoom(factor);
  },
  // Chromium's own events tell nothing when another program takes the focus.
  isFocused: async () =>
    (await chrome.windows.getAll()).some(({ type, focused }) => type === "app" && focused),
  async showNotification(id, title, message) {
    await chrome.notifications.create(id, { type: "basic", title, message, iconUrl: NO_PICTURE });
  },
  async closeNotification(id) {
    await chrome.notifications.clear(id);
  },
  async openPopUp(place) {
    await chrome.windows.create({ ...place, type: "popup" });
  },
  async encodeImage(png, { width, height }, type, quality) {
    const picture = await (await fetch(`data:image/png;base64,${png}`)).blob();
    const bitmap = await createImageBitmap(picture, {
      resizeWidth: width,
      resizeHeight: height,
      resizeQuality: "high",
    });
    const canvas = new OffscreenCanvas(width, height);
    canvas.getContext("2d")?.drawImage(bitmap, 0, 0);
    const bytes = new Uint8Array(await (await canvas.convertToBlob({ type, quality })).arrayBuffer());
    return toBase64(bytes);
  },
};
// The host calls it by this name.
Object.assign(globalThis, { api });
