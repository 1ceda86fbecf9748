import { createSerialQueue } from "@mivo/shared/values/serial-queue";
import type { Display, HostScreens, HostWindow, Rectangle } from "../host";
import { isMissingFileError, reportMainError } from "../process/errors";
import type { WindowStateFile, WindowStateStore } from "./window-state";
import { snapZoom, type Zoom } from "./zoom";

export const MIN_WINDOW_WIDTH = 660;
/** A first window takes most of the screen, and not less than this where there is room. */
const DEFAULT_WINDOW_SIZE = { width: 1280, height: 800 };
const DEFAULT_WINDOW_SHARE = 0.9;

export interface Placement {
  readonly bounds: Rectangle;
  readonly maximize: boolean;
  readonly zoom: number;
}

export function defaultWindowPlacement({ workArea }: Display, maximize: boolean): Placement {
  const side = (name: "width" | "height") =>
    Math.min(
      workArea[name],
      Math.max(DEFAULT_WINDOW_SIZE[name], Math.round(workArea[name] * DEFAULT_WINDOW_SHARE)),
    );
  const width = side("width");
  const height = side("height");
  const x = workArea.x + Math.round((workArea.width - width) / 2);
  const y = workArea.y + Math.round((workArea.height - height) / 2);
  return { bounds: { x, y, width, height }, maximize, zoom: 1 };
}

export function clampIntoWorkArea(bounds: Rectangle, area: Rectangle): Rectangle {
  const width = Math.min(Math.max(bounds.width, MIN_WINDOW_WIDTH), area.width);
  const height = Math.min(bounds.height, area.height);
  const limit = (value: number, from: number, room: number) => Math.min(Math.max(value, from), from + room);
  return {
    x: limit(bounds.x, area.x, area.width - width),
    y: limit(bounds.y, area.y, area.height - height),
    width,
    height,
  };
}

/** The saved place on the display it was on, or the default one when that display is gone. */
export function savedWindowPlacement(
  saved: WindowStateFile,
  screens: Pick<HostScreens, "all" | "primary">,
  canMaximize: boolean,
): Placement {
  const display = screens.all().find(({ id }) => id === saved.display_id);
  if (!display) return defaultWindowPlacement(screens.primary(), canMaximize);
  return {
    bounds: clampIntoWorkArea(saved, display.workArea),
    maximize: saved.maximized && canMaximize,
    zoom: snapZoom(saved.zoom_factor),
  };
}

interface PlacedWindow {
  /** Whether the window is to be maximised once it shows. */
  readonly maximize: boolean;
  /** Waits for what is being saved. */
  flush(): Promise<void>;
}

/** Puts the window where it was left, and remembers from now on where it goes. */
export async function placeWindow(
  window: HostWindow,
  screens: HostScreens,
  store: WindowStateStore,
  zoom: Zoom,
): Promise<PlacedWindow> {
  const saved = await loadSaved(store);
  const canMaximize = window.isMaximizable();
  const {
    bounds,
    maximize,
    zoom: factor,
  } = saved
    ? savedWindowPlacement(saved, screens, canMaximize)
    : defaultWindowPlacement(screens.primary(), canMaximize);
  window.setBounds(bounds);
  zoom.set(factor);
  return { maximize, flush: persistWindowBounds(window, screens, store, zoom) };
}

async function loadSaved(store: WindowStateStore): Promise<WindowStateFile | undefined> {
  try {
    return await store.load();
  } catch (error) {
    if (!isMissingFileError(error)) reportMainError(error, { site: "main.window.load" });
    return undefined;
  }
}

const WINDOW_SAVE_EVENTS = ["resized", "moved", "maximize", "unmaximize", "close"] as const;

/** Saves at every change, one after another; gives what waits for the last of them. */
export function persistWindowBounds(
  window: HostWindow,
  screens: Pick<HostScreens, "matching">,
  store: Pick<WindowStateStore, "save">,
  zoom: Zoom,
): () => Promise<void> {
  const enqueue = createSerialQueue();
  const save = () => {
    if (window.isMinimized()) return;
    const bounds = window.normalBounds();
    const state: WindowStateFile = {
      display_id: screens.matching(bounds).id,
      x: bounds.x,
      y: bounds.y,
      width: bounds.width,
      height: bounds.height,
      maximized: window.isMaximized(),
      zoom_factor: zoom.factor(),
    };
    enqueue(() => store.save(state)).catch((error) => reportMainError(error, { site: "main.window.save" }));
  };
  for (const event of WINDOW_SAVE_EVENTS) window.on(event, save);
  zoom.onChange(save);
  return () => enqueue(async () => {});
}
