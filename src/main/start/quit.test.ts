import { expect, it, vi } from "vitest";
import type { HostApp } from "../host";
import { passTimeByWork } from "../process/testing";
import { installQuit, type QuitOptions, summarizeResources } from "./quit";

/** A hundredth of the real ones. */
const BOUNDS = { saveMs: 15, graceMs: 30, boundMs: 80, reportGraceMs: 20 };

passTimeByWork();

const never = () => new Promise<never>(() => {});

/** An application that quits as the host does: it asks, closes its windows, asks again and ends. */
function start(
  parts: Partial<Pick<QuitOptions, "stop" | "savePage" | "mayLoseWords">> & {
    flush?: () => Promise<unknown>;
  } = {},
) {
  const steps: string[] = [];
  const listeners = new Map<string, (event: { preventDefault(): void }) => void>();
  let end: (code: number) => void = () => {};
  const ended = new Promise<number>((resolve) => {
    end = resolve;
  });
  const app = {
    on(name: string, listener: (...args: never[]) => void) {
      listeners.set(name, listener as never);
      return () => {};
    },
    quit() {
      let isHeld = false;
      const event = {
        preventDefault() {
          isHeld = true;
        },
      };
      listeners.get("before-quit")?.(event);
      if (isHeld) return;
      listeners.get("will-quit")?.(event);
      if (!isHeld) end(0);
    },
    stay: () => void steps.push("stay"),
    exit: (code = 0) => end(code),
  } as unknown as HostApp;
  const step = (name: string) => async () => void steps.push(name);
  const quitAfterStop = installQuit(
    {
      app,
      savePage: parts.savePage ?? (() => null),
      mayLoseWords: parts.mayLoseWords ?? (async () => true),
      lastSteps: [parts.flush ?? step("flush"), step("session"), step("usage")],
      diagnostics: {
        log: (line) => line.includes("bound") && steps.push(line),
        resources: () => [],
        windows: () => 1,
        tray() {
          throw new Error("gone");
        },
        report: async (details) => void steps.push(`report ${details.tray}`),
      },
      stop: parts.stop ?? step("stop"),
      resume: step("resume"),
    },
    BOUNDS,
  );
  return { app, steps, ended, quitAfterStop };
}

it("does everything once, however often it is asked, and ends with code 0", async () => {
  const { app, steps, ended } = start();
  app.quit();
  app.quit();
  expect(await ended).toBe(0);
  expect(steps.toSorted()).toEqual(["flush", "session", "stop", "usage"]);
});

it("lets the page save what was typed last before anything stops, but waits only a moment for it", async () => {
  let saved = (_isStored: boolean) => {};
  const page = new Promise<boolean>((resolve) => {
    saved = resolve;
  });
  const quick = start({ savePage: () => page });
  quick.app.quit();
  await new Promise((resolve) => setImmediate(resolve));
  expect(quick.steps).toEqual([]);
  saved(true);
  expect(await quick.ended).toBe(0);
  const hanging = start({ savePage: never });
  hanging.app.quit();
  expect(await hanging.ended).toBe(0);
  expect(hanging.steps.toSorted()).toEqual(["flush", "session", "stop", "usage"]);
});

it("stops nothing while words would be lost, until the person gives them up", async () => {
  const answers = [false, false, true];
  const { app, steps, ended, quitAfterStop } = start({
    savePage: async () => false,
    mayLoseWords: async () => answers.shift() === true,
  });
  app.quit();
  await new Promise((resolve) => setImmediate(resolve));
  const update = vi.fn(() => true);
  await new Promise<void>((stay) => quitAfterStop(update, true, stay));
  expect([steps, quitAfterStop.isUnderWay()]).toEqual([["stay"], false]);
  app.quit();
  expect(await ended).toBe(0);
  expect(update).not.toHaveBeenCalled();
  expect(steps.toSorted()).toEqual(["flush", "session", "stay", "stop", "usage"]);
});

it("leaves the person all the time for their answer, also one who quits again meanwhile", async () => {
  let answer = (_mayLose: boolean) => {};
  const asked = vi.fn(
    () =>
      new Promise<boolean>((resolve) => {
        answer = resolve;
      }),
  );
  const { app, steps, quitAfterStop } = start({ savePage: async () => false, mayLoseWords: asked });
  app.quit();
  expect(quitAfterStop.isUnderWay()).toBe(false);
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  app.quit();
  answer(false);
  await vi.waitFor(() => expect(steps).toEqual(["stay", "stay"]));
  await new Promise((resolve) => setTimeout(resolve, 2 * BOUNDS.boundMs));
  expect([steps, quitAfterStop.isUnderWay()]).toEqual([["stay", "stay"], false]);
});

it("leaves a write that hangs", async () => {
  const { app, steps, ended } = start({ flush: never });
  app.quit();
  expect(await ended).toBe(0);
  expect(steps.toSorted()).toEqual(["session", "stop", "usage"]);
});

it("ends with code 0 at its bound when the Runtime never stops", async () => {
  const { app, steps, ended } = start({ stop: never });
  app.quit();
  expect(await ended).toBe(0);
  expect(steps.slice(-2)).toEqual([
    "quit: bound of 80 ms reached, windows 1, tray unknown, resources none",
    "report unknown",
  ]);
});

it("goes on with all that it stopped when an update was not installed, and stops it again for the next quit", async () => {
  const { app, steps, ended, quitAfterStop } = start();
  await new Promise<void>((asked) => {
    quitAfterStop(
      () => {
        asked();
        return false;
      },
      true,
      () => {},
    );
  });
  await new Promise((resolve) => setImmediate(resolve));
  expect(steps).toEqual(["stop", "resume"]);
  app.quit();
  expect(await ended).toBe(0);
  expect(steps.filter((entry) => entry === "stop")).toHaveLength(2);
});

it("counts what is still open", () => {
  expect(summarizeResources(["Timeout", "TCPSocketWrap", "Timeout"])).toBe("TCPSocketWrap 1, Timeout 2");
});
