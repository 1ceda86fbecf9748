/*
 * Checks which path is chosen for a packaged application and for a run from the sources, with
 * `exists` replaced where a file has to seem present. The last test covers the repeated health
 * request.
 */
import { afterEach, expect, it, vi } from "vitest";
import { observeHandledErrors } from "../process/errors";
import { readRuntimeHealth } from "./health";
import { chooseMivo, locateCuaDriver, runningMivo } from "./locate";

afterEach(() => observeHandledErrors(async () => {}));

const installed = { platform: "win32", packaged: true, resourcesPath: "/res", appPath: "/app" } as const;
const sources = { ...installed, platform: "linux", packaged: false } as const;

it("finds the programs that came with the application", () => {
  // `/res` need not exist: a packaged path is returned without a look at the disk.
  expect(chooseMivo(installed)).toEqual({ command: "/res/bin/mivo.exe", origin: "bundled" });
  const log = vi.fn();
  expect(runningMivo({ ...sources, exists: () => true }, log)).toBe("/app/vendor/mivo/mivo");
  expect(log).toHaveBeenCalledWith("mivo: running /app/vendor/mivo/mivo (vendored)");
  expect(() => chooseMivo(sources)).toThrow(/^Missing vendored mivo at \/app\/vendor\/mivo\/mivo/);
  expect(locateCuaDriver({ ...sources, exists: () => true })).toBe("/app/vendor/cua-driver/cua-driver");
  // Unlike `mivo`, a missing driver gives undefined even in a package, and no error.
  expect(locateCuaDriver(installed)).toBeUndefined();
});

it("asks the Runtime for its health twice, then reports once", async () => {
  const reports: string[] = [];
  observeHandledErrors(async (error) => reports.push(String(error)));
  // Makes a new response for each call, since a body that was cancelled cannot serve again.
  const fetch = vi.fn(async () => new Response("busy", { status: 503 }));
  expect(await readRuntimeHealth({ url: "http://127.0.0.1:1", token: "t" }, fetch)).toBeNull();
  expect(fetch).toHaveBeenCalledTimes(2);
  expect(reports).toEqual(["Error: Could not read Runtime telemetry status (HTTP 503)"]);
});
