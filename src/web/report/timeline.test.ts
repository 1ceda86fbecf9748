import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { testPage } from "../device/testing";
import { navigate } from "../router/router";
import { SESSION } from "../stores/sample-session";
import { clearTimeline, recordFailure, reportTimeline, watchReportTimeline } from "./timeline";

beforeEach(() => {
  testPage({ hash: `#/chat/${SESSION}` });
  vi.stubGlobal("matchMedia", () => ({ matches: true }));
});
afterEach(() => {
  clearTimeline();
  vi.unstubAllGlobals();
});

it("notes each change of screen once, and keeps five minutes of what happened", () => {
  let now = 1_000_000;
  const stop = watchReportTimeline(() => now);
  navigate(`#/chat/${SESSION}/at/3`);
  now += 60_000;
  navigate("#/settings");
  recordFailure({ action: "chat", tool: "spawn", file: null, code: "timeout", reason: null }, now);
  navigate(`#/chat/${SESSION}`);
  stop();
  navigate("#/coworkers");
  const shown = (at: number) =>
    reportTimeline(at).map((entry) => (entry.kind === "view" ? entry.screen : entry.kind));
  expect(shown(now)).toEqual(["chat", "settings", "failure", "chat"]);
  expect(shown(1_000_000 + 300_001)).toEqual(["settings", "failure", "chat"]);
});
