/*
 * Runs removeEngineApp against a client that answers from a prepared list, then checks the harness
 * store, the toasts, the page's hash and the removal record. Fake timers let the pause between two
 * polls pass at once. The stores are shared between tests, so each test starts from two signed-in
 * apps and clears what it left behind.
 */
import type { HarnessMembershipResult } from "@mivo/shared/engines/account";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { callerOver } from "@mivo/shared/runtime/calling/call";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { testPage } from "../../device/testing";
import { findHarness, resetHarnesses, setHarnesses } from "../../stores/harnesses";
import { toastTitles } from "../../ui/testing";
import { clearToasts } from "../../ui/toasts";
import { endEngineRemoval, engineRemoval } from "../apps/removals";
import { removeEngineApp } from "./remove-app";

const SCOPE = "scope";
const harness = (id: EngineId) => ({ id, added: true, logged_in: true }) as Harness;

beforeEach(() => {
  testPage({ hash: "#/settings/engines/claude" });
  vi.useFakeTimers();
  setHarnesses([harness("claude"), harness("cursor")]);
});
// A failed removal of Claude keeps its record, and a later test would otherwise take up that
// record's id.
afterEach(() => {
  clearToasts();
  resetHarnesses();
  for (const engine of ["claude", "cursor"]) endEngineRemoval(SCOPE, engine);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Has a Runtime that gives these answers, one after the other, remove the app. */
async function remove(engine: EngineId, ...answers: readonly HarnessMembershipResult[]) {
  // A copy, since each call takes the first answer off it.
  const left = [...answers];
  const ids: unknown[] = [];
  const callTool = async (request: { readonly arguments: Readonly<Record<string, unknown>> }) => {
    ids.push(request.arguments.operation_id);
    // With the answers used up, the caller gets an empty object, which doesn't pass for a removal:
    // the run ends with the failure toast.
    return { structuredContent: left.shift() ?? {} };
  };
  const account = {
    client: callerOver({ callTool }),
    scope: SCOPE,
    engine,
    isCurrent: () => true,
  };
  const done = removeEngineApp(account, new AbortController().signal, () => {});
  // Has to come before the wait for done: a run that polls is paused on a fake timer, which ends
  // only when the timers are run.
  await vi.runAllTimersAsync();
  await done;
  return { ids };
}

const removing = { status: "removing" } as const;
/**
 * The app itself is removed in all of these answers; the reason decides which toast follows.
 */
const kept = (reason: "unqualified_store" | "mutation_failed" | "used_by_others") =>
  ({ status: "removed", login: { status: "login_kept", reason } }) as const;

// Each case gives the end of its name, the app, the answers in order, the harness fields expected
// afterwards and the toasts. The first one polls three times: two answers of removing, each
// followed by a pause, then removed with its login deleted, which needs no toast.
it.each<[string, EngineId, readonly HarnessMembershipResult[], object, readonly string[]]>([
  [
    "once its work has ended",
    "claude",
    [removing, removing, { status: "removed", login: { status: "deleted" } }],
    { added: false, logged_in: false },
    [],
  ],
  [
    "that may still be signed in",
    "claude",
    [kept("unqualified_store")],
    { added: false, logged_in: true },
    ["engines.details.removeLoginKeptTitle"],
  ],
  [
    "that another account uses",
    "claude",
    [kept("used_by_others")],
    { added: false, logged_in: true },
    ["engines.details.removeLoginKeptTitle"],
  ],
  [
    "whose sign-out failed",
    "claude",
    [kept("mutation_failed")],
    { added: false },
    ["engines.details.profileFailedTitle"],
  ],
  [
    "that keeps its own sign-in",
    "cursor",
    [{ status: "removed" }],
    { added: false, logged_in: true },
    ["engines.details.removedCursor"],
  ],
])("removes an app %s", async (_, engine, answers, state, toasts) => {
  await remove(engine, ...answers);
  expect(findHarness(engine)).toMatchObject(state);
  expect(toastTitles()).toEqual(toasts);
  expect(window.location.hash).toBe("#/settings");
  expect(engineRemoval(SCOPE, engine)).toBeUndefined();
});

it("takes up a removal that failed, except Cursor's, which has nothing to take up", async () => {
  const first = await remove("claude");
  expect(toastTitles()).toEqual(["engines.action.failedTitle"]);
  const second = await remove("claude", { status: "removed" });
  // The first run made one call, and the second sent the same operation id, so the failed removal
  // was taken up and no new one begun.
  expect([first.ids.length, second.ids]).toEqual([1, first.ids]);
  // Cursor's call carries no id, and an answer of removing ends its run after that one call
  // instead of starting to poll.
  expect((await remove("cursor", removing)).ids).toEqual([undefined]);
  expect(toastTitles()).toEqual(["engines.action.failedTitle", "engines.action.failedTitle"]);
});
