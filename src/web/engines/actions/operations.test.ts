/*
 * Checks that an app's newest install or sign-in wins over whatever an earlier one still does
 * late. The tests drive the real stores of actions, notices and followed sign-ins through their
 * exported functions, and move a fake clock past the time limits. Found apps arrive through the
 * harness store, sign-in output through a small bridge made here. As those stores are module state
 * shared by the tests, they are emptied before each one.
 */
import type { EngineId } from "@mivo/shared/records/product-fields";
import { installHandledReporter } from "@mivo/shared/report/handled";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { resetHarnesses, setHarnesses } from "../../stores/harnesses";
import {
  cancelFollowedLogin,
  cancelFollowedLoginForRestart,
  claimReplyReport,
  engineLoginCancelled,
  engineLoginOperationId,
  engineLoginOutput,
  followEngineLogin,
  replyReportClaim,
  resetEngineLogins,
  takeEngineLoginRestart,
} from "./login-follow";
import {
  beginEngineAction,
  checkEngineAgain,
  clearEngineInstall,
  engineAction,
  engineNotice,
  expireEngineLogin,
  finishEngineInstall,
  installProgressOf,
  resetEngineActions,
  setEngineInstallMethod,
  setEngineInstallProgress,
  watchEngineInstalls,
} from "./operations";

const report = vi.fn();
const writeText = vi.fn(async (_text: string) => {});

// `resetEngineActions` also empties what login-follow keeps, so sign-ins need no reset of their
// own. The mocks are cleared last, so that calls made while resetting do not count in a test.
beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  vi.stubGlobal("navigator", { clipboard: { writeText } });
  installHandledReporter(report);
  resetEngineActions();
  resetHarnesses();
  vi.clearAllMocks();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  installHandledReporter(() => {});
});

const showInstalled = (installed: boolean) => setHarnesses([{ id: "codex", installed } as Harness]);
/**
 * Seconds of fake time; the limits of an action are 120 s, the install poll 15 s.
 */
const wait = (seconds: number) => vi.advanceTimersByTime(seconds * 1000);

/** What the app does after an older action of it was replaced by a newer one, and something late happens. */
it.each<[late: string, happen: (older: number, newer: number) => void, state: string | undefined]>([
  ["the older action ends", (older) => clearEngineInstall("codex", older), "loggingIn"],
  ["the older action would expire", (older) => expireEngineLogin("codex", older) || wait(200), "loggingIn"],
  [
    "the older install would finish",
    (older) => finishEngineInstall("codex", older) || wait(200),
    "loggingIn",
  ],
  ["the newer action ends", (_, newer) => clearEngineInstall("codex", newer), undefined],
  ["the newer action expires", (_, newer) => expireEngineLogin("codex", newer) && wait(120), undefined],
  [
    "the newer action begins to expire anew",
    (_, newer) => {
      // The second call has to stop the first timer. Set at 150 s, that one would end the action
      // at 270 s; the new limit is 370 s, and the test looks at 350 s.
      expireEngineLogin("codex", newer);
      wait(100);
      expireEngineLogin("codex", newer);
      wait(100);
    },
    "loggingIn",
  ],
])("goes by the newest action when %s", (_late, happen, state) => {
  // The older install would give up at 120 s. The newer action begins at 60 s and must stop that
  // timer, because giving up sets the state without comparing ids. The clock stands at 150 s when
  // the late event happens, so a surviving timer would show as "detectionFailed" and as a report.
  const older = beginEngineAction("codex", "installing");
  finishEngineInstall("codex", older);
  wait(60);
  const newer = beginEngineAction("codex", "loggingIn");
  wait(90);
  happen(older, newer);
  expect(engineAction("codex")?.state).toBe(state);
  expect(report).not.toHaveBeenCalled();
});

it.each([
  ["is found while the page watches", true, 20, undefined, undefined],
  ["is not found in time", false, 120, "detectionFailed", "installNotFound"],
])("finishes an install whose app %s", (_case, installed, seconds, state, notice) => {
  const poll = vi.fn();
  // Without this subscription, a change in the harness store would end no install.
  const stop = watchEngineInstalls();
  finishEngineInstall("codex", beginEngineAction("codex", "installing"), poll);
  showInstalled(false);
  wait(seconds);
  // 20 s give one poll, at 15 s; 120 s give eight, the last on the limit itself.
  expect(poll).toHaveBeenCalledTimes(Math.min(Math.floor(seconds / 15), 8));
  if (installed) showInstalled(true);
  expect([engineAction("codex")?.state, engineNotice("codex")]).toEqual([state, notice]);
  expect(report).toHaveBeenCalledTimes(installed ? 0 : 1);
  // However late, the app ends it.
  showInstalled(true);
  // An install already given up still listens: "detectionFailed" ends like "finishing", and its
  // notice goes too.
  expect([engineAction("codex"), engineNotice("codex")]).toEqual([undefined, undefined]);
  stop();
});

it("never lets the progress of one step go back", () => {
  const show = (step: "winget" | "script", percent: number | null) => {
    setEngineInstallProgress("codex", { step, index: 1, count: 2, percent });
    return installProgressOf("codex")?.percent;
  };
  // A lower or unknown percentage keeps the 40 reached in the same step. Another step starts from
  // nothing, so an unknown one stays null.
  expect([show("winget", 40), show("winget", 30), show("winget", null), show("script", null)]).toEqual([
    40,
    40,
    40,
    null,
  ]);
});

it("says that an app installed in the browser is still missing only after a new look", async () => {
  setEngineInstallMethod("codex", "browser");
  await checkEngineAgain(
    "codex",
    async () => {},
    () => true,
  );
  // The refresh left the harness state the same object, which counts as no new look.
  expect(engineNotice("codex")).toBeUndefined();
  await checkEngineAgain(
    "codex",
    async () => showInstalled(false),
    () => true,
  );
  expect(engineNotice("codex")).toBe("checkedNotFound");
});

function bridge() {
  // Two follows of one app listen at once and both hear every output, so telling them apart is up
  // to `followEngineLogin`.
  const listeners = new Set<(body: unknown) => void>();
  return {
    onEngineLoginOutput(listener: (body: unknown) => void) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    say(id: EngineId, output: string, operation_id?: string) {
      for (const listener of listeners) listener({ id, output, ...(operation_id && { operation_id }) });
    },
  };
}

const OLDER = "6f1c2a52-0d4b-4f0e-9a51-3f0d5b7c9e10";
const NEWER = "7f1c2a52-0d4b-4f0e-9a51-3f0d5b7c9e10";
const operation = (operationId: string) => ({ operationId, cancel: vi.fn() });

it.each<
  [late: string, happen: (source: ReturnType<typeof bridge>, stopOlder: () => void) => void, output: unknown]
>([
  ["nothing happens", () => {}, "newer"],
  ["the older sign-in says more", (source) => source.say("claude", "late", OLDER), "newer"],
  ["one without a number says something", (source) => source.say("claude", "late"), "newer"],
  ["another app says something", (source) => source.say("codex", "late", NEWER), "newer"],
  ["the older sign-in ends", (_, stopOlder) => stopOlder(), "newer"],
  [
    "the newer one says more after it was cancelled",
    (source) => {
      // The follow stays registered until it is stopped; the cancelled mark alone keeps the late
      // output out.
      cancelFollowedLogin("claude");
      source.say("claude", "late", NEWER);
    },
    undefined,
  ],
  [
    "the newer one says more after another person signed in",
    (source) => {
      // Here the listener is still subscribed, but its follow is no longer the current one.
      resetEngineLogins();
      source.say("claude", "late", NEWER);
    },
    undefined,
  ],
])("shows what the newest sign-in says when %s", (_late, happen, output) => {
  const source = bridge();
  const stopOlder = followEngineLogin("claude", source, operation(OLDER));
  source.say("claude", "older", OLDER);
  const stopNewer = followEngineLogin("claude", source, operation(NEWER));
  source.say("claude", "newer", NEWER);
  happen(source, stopOlder);
  expect(engineLoginOutput("claude")).toBe(output);
  stopNewer();
  // Stopping the newest follow drops its output and its operation id.
  expect([engineLoginOutput("claude"), engineLoginOperationId("claude")]).toEqual([undefined, undefined]);
});

it("cancels a sign-in, to begin anew where the person asks for that", () => {
  const own = operation(NEWER);
  const stop = followEngineLogin("antigravity", bridge(), own);
  // A claim for a sign-in that is not followed works for its caller, but is not kept for others to
  // find.
  expect([replyReportClaim(NEWER), claimReplyReport(OLDER)()]).toEqual([undefined, true]);
  claimReplyReport(NEWER);
  expect([replyReportClaim(NEWER)?.(), replyReportClaim(NEWER)?.()]).toEqual([true, false]);
  cancelFollowedLoginForRestart("antigravity");
  stop();
  expect(own.cancel).toHaveBeenCalledOnce();
  // Both marks outlive the follow, so they can be read after it stopped. Taking the restart uses
  // it up.
  expect([engineLoginCancelled("antigravity"), takeEngineLoginRestart("antigravity")]).toEqual([true, true]);
  expect(takeEngineLoginRestart("antigravity")).toBe(false);
});

it("copies the first device code of a sign-in, once", () => {
  const source = bridge();
  followEngineLogin("copilot", source, operation(NEWER));
  // The first output holds no code, the second is copied, and the third finds the flag of the
  // follow already set.
  for (const output of ["Enter", "Enter AB12-CD34", "Enter AB12-CD34 or EF56-7890"])
    source.say("copilot", output, NEWER);
  expect(writeText.mock.calls).toEqual([["AB12-CD34"]]);
});
