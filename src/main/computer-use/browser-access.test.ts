/*
 * Checks how a running program or an executable path becomes a browser's key and name on macOS,
 * Linux and Windows, and how the question for access ends. The first part is mostly a table of
 * inputs and expected results. The second runs on fake timers, with a helper that lets a window
 * appear after a given delay.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { HostWindow } from "../host";
import { askBrowserAccess, describeBrowser, identifyBrowser } from "./browser-access";
import type { RunningApp } from "./driver";

/**
 * The pid 7 is also the table's default, so a program matches unless a row says otherwise.
 */
const app = (name: string, more: Partial<RunningApp>): RunningApp => ({
  running: true,
  pid: 7,
  name,
  ...more,
});
const FOX = "/usr/lib/fox/fox";

describe("a browser", () => {
  // On macOS two programs with pid 7 leave it unsure, hence null. On Linux `/usr/lib/x/../fox/fox`
  // is normalized to the known path, while a bare `fox` is not absolute and gives null. On Windows
  // both paths fold to one lower-case key, but Mail and News disagree about the name, so the
  // file's name `fox` is used.
  it.each<
    [expected: object | null, platform: NodeJS.Platform, resource: object, apps: readonly RunningApp[]]
  >([
    [{ key: "org.fox", name: "Fox" }, "darwin", { pid: 7 }, [app("Fox", { bundleId: "org.fox" })]],
    [null, "darwin", { pid: 7 }, [app("Fox", { bundleId: "a" }), app("Fox", { bundleId: "b" })]],
    [null, "darwin", { pid: 8 }, [app("Fox", { bundleId: "org.fox" })]],
    [
      { key: FOX, name: "Fox" },
      "linux",
      { executable: "/usr/lib/x/../fox/fox" },
      [app("Fox", { launchPath: FOX })],
    ],
    [{ key: FOX, name: "fox" }, "linux", { executable: FOX }, []],
    [null, "linux", { executable: "fox" }, []],
    [
      { key: "c:\\fox\\fox.exe", name: "fox" },
      "win32",
      { executable: "C:\\Fox\\fox.exe" },
      [app("Mail", { bundleId: "C:\\fox\\FOX.exe" }), app("News", { bundleId: "c:\\fox\\fox.exe" })],
    ],
  ])("is %j on %s", (expected, platform, { pid = 7, ...process_fingerprint }: { pid?: number }, apps) => {
    const resourceJson = JSON.stringify({ pid, process_fingerprint });
    expect(identifyBrowser(platform, { resourceJson }, apps)).toEqual(expected);
  });

  it("keeps a name that people know", () => {
    const running = [app("Fox", { launchPath: FOX })];
    expect(describeBrowser("linux", FOX, running)).toEqual({ key: FOX, name: "Fox" });
    // No running program has this key, so the key itself has to serve as the name.
    expect(describeBrowser("linux", FOX, [])).toEqual({ key: FOX, name: FOX });
    expect(describeBrowser("linux", { key: FOX, name: "My Fox" }, running).name).toBe("My Fox");
  });
});

describe("the question whether a browser may be used", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());
  const question = (visibleAfterMs: number, answers: () => Promise<boolean>) => {
    const shownAt = Date.now() + visibleAfterMs;
    const window = () => (Date.now() >= shownAt ? ({} as HostWindow) : undefined);
    const show = vi.fn((_: HostWindow, _signal: AbortSignal) => answers());
    const stop = new AbortController();
    const expiresUnixMs = Date.now() + 300_000;
    return { show, stop, answer: askBrowserAccess({ window, show, signal: stop.signal, expiresUnixMs }) };
  };

  it("waits for a window, and not for ever", async () => {
    const soon = question(3000, async () => true);
    // The window is there at 3000 ms and is looked for every 100 ms, so 3100 covers the next look.
    await vi.advanceTimersByTimeAsync(3100);
    expect(await soon.answer).toBe(true);
    // This window never comes. The expiry is 300 seconds away, but the limit of 120 seconds is
    // nearer and ends the wait.
    const never = question(Number.POSITIVE_INFINITY, async () => true);
    await vi.advanceTimersByTimeAsync(120_000);
    expect(await never.answer).toBe(false);
    expect(never.show).not.toHaveBeenCalled();
    expect(vi.getTimerCount()).toBe(0);
  });

  it("is closed with a no when it is taken back", async () => {
    // The person never answers here, so only the abort can settle it.
    const { show, stop, answer } = question(0, () => new Promise(() => {}));
    stop.abort();
    expect(await answer).toBe(false);
    expect(show.mock.calls[0]?.[1].aborted).toBe(true);
  });
});
