import type { Account } from "@mivo/shared/account/contract";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import type { HarnessAccountResult } from "@mivo/shared/engines/account";
import type { EngineResult } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { callerOver } from "@mivo/shared/runtime/calling/call";
import { CURRENT_APP_API } from "@mivo/shared/runtime/protocol/app-api";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { setBridgeSource } from "../../device/bridge";
import { testPage } from "../../device/testing";
import { navigate } from "../../router/router";
import { accountStore } from "../../stores/account";
import { setAppApi } from "../../stores/connection";
import { setCurrentRuntime } from "../../stores/current-runtime";
import { resetAppData } from "../../stores/lifecycle";
import { toastTitles } from "../../ui/testing";
import { clearToasts } from "../../ui/toasts";
import { signInToEngine } from "./log-in";
import { cancelWorkWait } from "./login-follow";
import { engineAction } from "./operations";

const signInAs = (user_id: string) =>
  accountStore.set({
    phase: "signedIn",
    account: { organization_id: "o", user_id } as Account,
    offline: false,
    error: null,
  });

beforeEach(() => {
  testPage();
  vi.useFakeTimers();
  signInAs("ada");
});
afterEach(() => {
  resetAppData();
  clearToasts();
  setBridgeSource(null);
  setCurrentRuntime(null);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

interface Course {
  readonly engine?: EngineId;
  /** What the Runtime answers to each question in turn. */
  readonly answers: readonly HarnessAccountResult[];
  /** Null as long as the person does nothing. */
  readonly login?: EngineResult | null;
  /** What happens after a while, with the sign-in still open. */
  readonly meanwhile?: () => void;
}

async function signIn({ engine = "copilot", answers, login = { ok: true, code: 0 }, meanwhile }: Course) {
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
      return { structuredContent: left.shift() ?? {} };
    },
  });
  setCurrentRuntime(client);
  setAppApi(CURRENT_APP_API);
  let giveUp = () => {};
  const bridge = {
    features: {},
    engineStatus: async () => ({ ok: true, code: 0 }),
    engineLogin: (request: object) => {
      if ("action" in request) giveUp();
      if (login) return Promise.resolve(login);
      if ("action" in request) return Promise.resolve({ ok: true, code: 0 });
      return new Promise<EngineResult>((resolve) => {
        giveUp = () => resolve({ ok: false, error: "failed" });
      });
    },
    onEngineLoginOutput: () => () => {},
  };
  setBridgeSource(bridge as unknown as MivoBridge);
  const done = signInToEngine(engine);
  await vi.advanceTimersByTimeAsync(1500);
  meanwhile?.();
  await vi.runAllTimersAsync();
  await done;
  expect(engineAction(engine)).toBeUndefined();
  return { asked, toasts: toastTitles() };
}

const ready = { ready: true };
const waiting = { ready: false, waiting: "active_turns" } as const;
const ada = { identity: { kind: "account", label: "ada" } } as const;

it.each<[string, Course, Awaited<ReturnType<typeof signIn>>]>([
  [
    "waits for the app's work",
    { answers: [waiting, waiting, ready, { ...ada, changed: true }] },
    { asked: ["prepare", "prepare", "prepare", "finish"], toasts: ["engines.details.nowUsing"] },
  ],
  [
    "names no account that is the same",
    { answers: [ready, { ...ada, changed: false }] },
    { asked: ["prepare", "finish"], toasts: ["engines.signIn.done"] },
  ],
  [
    "is told that nobody knows who signed in",
    { answers: [ready, { ...ada, status: "unverified" }] },
    { asked: ["prepare", "finish"], toasts: ["engines.signIn.accountUnverified"] },
  ],
  [
    "tells of a sign-in that failed",
    { answers: [ready], login: { ok: true, code: 1 } },
    { asked: ["prepare", "cancel"], toasts: ["engines.signIn.failed"] },
  ],
  [
    "gives up quietly while the app still works",
    { answers: [waiting, waiting, waiting], meanwhile: () => cancelWorkWait("copilot") },
    { asked: ["prepare", "prepare", "cancel"], toasts: [] },
  ],
  [
    "begins anew where an abandoned one still waits",
    { engine: "codex", answers: [ready], login: null, meanwhile: () => void signInToEngine("codex") },
    { asked: ["prepare", "cancel", "prepare", "cancel"], toasts: ["engines.signIn.failed"] },
  ],
  [
    "goes on when the person leaves the screen",
    { engine: "cursor", answers: [waiting, waiting, ready, ada], meanwhile: () => navigate("#/settings") },
    { asked: ["prepare", "prepare", "prepare", "finish"], toasts: ["engines.signIn.done"] },
  ],
  [
    "ends with the person, without a word",
    { answers: [ready], login: null, meanwhile: () => signInAs("ben") },
    { asked: ["prepare", "cancel"], toasts: [] },
  ],
])("%s", async (_, course, result) => {
  expect(await signIn(course)).toEqual(result);
});
