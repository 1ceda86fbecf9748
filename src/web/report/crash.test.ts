/*
 * Checks what reaches the bridge's crashEvent when an error goes uncaught and when a page
 * transition fails. Both tests read the same list, which the fake bridge fills and which is
 * emptied after each test.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { testPage } from "../device/testing";
import type { CrashEvent } from "../telemetry/page-events";
import { initRendererCrashReporting, reportCaught } from "./crash";

const sent: CrashEvent[] = [];
beforeEach(() => {
  const crashEvent = async (event: CrashEvent) => void sent.push(event);
  testPage({ mivo: { crashEvent } });
  // The start flag in crash.ts outlives a test, so the second call returns at once. The hook from
  // the first call still works, because the bridge is looked up anew for each event.
  initRendererCrashReporting(window);
});
afterEach(() => {
  vi.unstubAllGlobals();
  sent.length = 0;
});

it("tells the causes of an error that nobody caught", () => {
  const error = new TypeError("outer", { cause: new RangeError("inner") });
  window.dispatchEvent(Object.assign(new Event("unhandledrejection"), { reason: error }));
  // Errors are numbered from the outside in and then reversed: outer is 0, inner is 1 with parent
  // 0, and inner comes first.
  expect(sent[0]?.exception?.values).toMatchObject([
    { type: "RangeError", mechanism: { exception_id: 1, parent_id: 0 } },
    { type: "TypeError", value: "outer", mechanism: { exception_id: 0 } },
  ]);
});

it("counts a change of screen that failed as a crash, and an animation that failed as handled", () => {
  const told = { error_name: "TypeError", message: "unclassified" } as const;
  const details = { ...told, visibility_state: "visible", offline_view: false } as const;
  for (const promise of ["updateCallbackDone", "ready"] as const) {
    const pageTransition = { ...details, promise };
    reportCaught(new TypeError("x"), { site: "shell.page-transition", pageTransition });
  }
  expect(sent.map(({ tags }) => tags?.crash_kind)).toEqual(["unhandledrejection", "handled"]);
  expect(sent[0]).toMatchObject({ contexts: { page_transition: { promise: "updateCallbackDone" } } });
});
