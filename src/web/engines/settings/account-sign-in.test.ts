/*
 * Runs signInToAccount against a scripted Runtime and bridge, and compares three things: the
 * account actions asked in order, the labels handed back and the toasts shown. Each row of the
 * table gives the answers and what has to come of them. Time is faked, so the pauses between
 * questions pass at once.
 */
import type { MivoBridge } from "@mivo/shared/bridge/members";
import type { HarnessAccountResult } from "@mivo/shared/engines/account";
import type { EngineResult } from "@mivo/shared/engines/contract";
import { callerOver } from "@mivo/shared/runtime/calling/call";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { setBridgeSource } from "../../device/bridge";
import { testPage } from "../../device/testing";
import { setCurrentRuntime } from "../../stores/current-runtime";
import { clearToasts, toastStore } from "../../ui/toasts";
import { type AccountSignInPhase, signInToAccount } from "./account-sign-in";

beforeEach(() => {
  testPage({ hash: "#/settings/engines/copilot" });
  vi.useFakeTimers();
});
afterEach(() => {
  clearToasts();
  setBridgeSource(null);
  setCurrentRuntime(null);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

interface Course {
  /** What the Runtime answers to each question in turn. */
  readonly answers: readonly HarnessAccountResult[];
  readonly login?: EngineResult;
  /** The person gives up in this phase. */
  readonly cancelIn?: AccountSignInPhase;
}

async function signIn({ answers, login = { ok: true, code: 0 }, cancelIn }: Course) {
  // A copy, because the answers are taken out one by one and the table must stay whole.
  const left = [...answers];
  const asked: unknown[] = [];
  const client = callerOver({
    async callTool({
      name,
      arguments: args,
    }: {
      name: string;
      arguments: Readonly<Record<string, unknown>>;
    }) {
      if (name === "app_harness_account") asked.push(args.action);
      // Any tool call takes an answer, not just the recorded ones. Once none is left an empty
      // object is given, which is what a cancel gets in these cases.
      return { structuredContent: left.shift() ?? {} };
    },
  });
  setCurrentRuntime(client);
  const bridge = { features: {}, engineLogin: async () => login, onEngineLoginOutput: () => () => {} };
  setBridgeSource(bridge as unknown as MivoBridge);
  const controller = new AbortController();
  const labels: (string | null)[] = [];
  const account = {
    client,
    scope: "scope",
    engine: "copilot",
    isCurrent: () => true,
    isSameOwner: () => true,
  } as const;
  // Awaited only after the timers have run, since a pause in prepare would otherwise not end under
  // the faked clock.
  const done = signInToAccount(account, {
    controller,
    codeHashes: new Set(),
    onIdentity: (label) => labels.push(label),
    // Gives up from within the phase itself, so the abort falls before the pause that follows a
    // waiting answer.
    onPhase: (phase) => phase === cancelIn && controller.abort("cancelled"),
  });
  await vi.runAllTimersAsync();
  await done;
  return { asked, labels, toasts: toastStore.getSnapshot().map(({ title }) => title.key) };
}

const ready = { ready: true };
const waiting = { ready: false, waiting: "active_turns" } as const;
const ada = { identity: { kind: "account", label: "ada" } } as const;

// In the first row two waiting answers and a ready one make three prepares; then finish brings the
// label and, as changed is true, one toast. Where finish is not reached, cancel stands last: the
// login that ended with code 1 adds a toast, giving up adds none.
it.each<[string, Course, Awaited<ReturnType<typeof signIn>>]>([
  [
    "waits for the app's work",
    { answers: [waiting, waiting, ready, { ...ada, changed: true }] },
    {
      asked: ["prepare", "prepare", "prepare", "finish"],
      labels: ["ada"],
      toasts: ["engines.details.nowUsing"],
    },
  ],
  [
    "says nothing of an account that is the same",
    { answers: [ready, { ...ada, changed: false }] },
    { asked: ["prepare", "finish"], labels: ["ada"], toasts: [] },
  ],
  [
    "is told that nobody knows who signed in",
    { answers: [ready, { ...ada, status: "unverified" }] },
    { asked: ["prepare", "finish"], labels: ["ada"], toasts: ["engines.signIn.accountUnverified"] },
  ],
  [
    "gives up quietly",
    { answers: [waiting], cancelIn: "waiting" },
    { asked: ["prepare", "cancel"], labels: [], toasts: [] },
  ],
  [
    "tells of a sign-in that failed",
    { answers: [ready], login: { ok: true, code: 1 } },
    { asked: ["prepare", "cancel"], labels: [], toasts: ["engines.signIn.failed"] },
  ],
])("%s", async (_, course, result) => {
  expect(await signIn(course)).toEqual(result);
});
