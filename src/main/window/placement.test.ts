import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import type { Display, HostScreens, HostWindow, Rectangle } from "../host";
import { defaultWindowPlacement, placeWindow, savedWindowPlacement } from "./placement";
import { windowStateStore } from "./window-state";
import { createZoom, snapZoom, stepZoom } from "./zoom";

const display = (id: number, x: number, y: number, width: number, height: number): Display => {
  const area = { x, y, width, height };
  return { id, bounds: area, workArea: area, scaleFactor: 1 };
};

it.each([
  [1920, 1080, { x: 96, y: 54, width: 1728, height: 972 }],
  [1366, 768, { x: 43, y: 0, width: 1280, height: 768 }],
  [1280, 720, { x: 0, y: 0, width: 1280, height: 720 }],
  [2560, 1440, { x: 128, y: 72, width: 2304, height: 1296 }],
])("opens first in the middle of a screen of %d x %d", (width, height, bounds) => {
  expect(defaultWindowPlacement(display(1, 0, 0, width, height), true)).toEqual({
    bounds,
    maximize: true,
    zoom: 1,
  });
});

const screens: Pick<HostScreens, "all" | "primary"> = {
  all: () => [display(1, 0, 0, 1920, 1080), display(2, 1920, 0, 1280, 1024)],
  primary: () => display(1, 0, 0, 1920, 1080),
};
const saved = {
  display_id: 2,
  x: 2000,
  y: 100,
  width: 900,
  height: 700,
  maximized: false,
  zoom_factor: 1.3,
};

it.each<[object, Rectangle]>([
  [{}, { x: 2000, y: 100, width: 900, height: 700 }],
  [{ width: 400 }, { x: 2000, y: 100, width: 660, height: 700 }],
  [
    { x: -50, y: 5000 },
    { x: 1920, y: 324, width: 900, height: 700 },
  ],
  [
    { width: 5000, height: 5000 },
    { x: 1920, y: 0, width: 1280, height: 1024 },
  ],
  [{ display_id: 9 }, { x: 96, y: 54, width: 1728, height: 972 }],
])("opens again where it was left, inside its screen: %j", (change, bounds) => {
  expect(savedWindowPlacement({ ...saved, ...change }, screens, true).bounds).toEqual(bounds);
});

it("zooms in steps", () => {
  expect([1.3, 3, 0.1, Number.NaN, null, "big"].map(snapZoom)).toEqual([1.25, 2, 0.5, 1, 1, 1]);
  expect([
    stepZoom(2, "in"),
    stepZoom(0.5, "out"),
    stepZoom(1, "out"),
    stepZoom(0.95, "in"),
    stepZoom(1.5, "reset"),
  ]).toEqual([2, 0.5, 0.9, 1, 1]);
});

describe("the saved state", () => {
  let folder = "";
  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), "mivo-window-"));
  });
  afterAll(() => rm(folder, { recursive: true }));

  it("survives a file of another make and is written in order", async () => {
    const file = join(folder, "window-state.json");
    await writeFile(file, JSON.stringify({ ...saved, display_id: 1, x: 10, y: 10, zoom_factor: "big" }));
    const listeners = new Map<string, () => void>();
    let bounds: Rectangle = { x: 0, y: 0, width: 1, height: 1 };
    let isMinimized = false;
    const window = {
      on: (event: string, listener: () => void) => listeners.set(event, listener),
      isMaximizable: () => true,
      isMaximized: () => false,
      isMinimized: () => isMinimized,
      normalBounds: () => bounds,
      setBounds(next: Rectangle) {
        bounds = next;
      },
    } as unknown as HostWindow;
    const zoom = createZoom({ on: () => () => {}, setZoomFactor() {} });
    const all = { ...screens, matching: () => display(2, 0, 0, 1, 1) };

    const placed = await placeWindow(window, all, windowStateStore(file), zoom);
    expect(bounds).toEqual({ x: 10, y: 10, width: 900, height: 700 });
    expect(zoom.factor()).toBe(1);

    for (const x of [1, 2, 3]) {
      bounds = { ...bounds, x };
      listeners.get("moved")?.();
    }
    zoom.apply("in");
    isMinimized = true;
    bounds = { ...bounds, x: 4 };
    listeners.get("moved")?.();
    await placed.flush();
    expect(await readFile(file, "utf8")).toBe(
      '{"display_id":2,"x":3,"y":10,"width":900,"height":700,"maximized":false,"zoom_factor":1.1}',
    );
  });
});
