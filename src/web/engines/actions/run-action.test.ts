/*
 * Drives the install and sign-in actions through a bridge built in the test, and checks the state,
 * notices and toasts they leave. Each test starts an action without awaiting it, looks at the
 * state in between, pushes events if it needs them, and only then answers the request and awaits
 * the end. The bridge is new for each test, while the app stores and toasts outlive one and are
 * reset afterwards.
 */
import type { MivoBridge } from "@mivo/shared/bridge/members";
import type { EngineResult, InstallStepEvent } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { setBridgeSource } from "../../device/bridge";
import { testPage } from "../../device/testing";
import { resetAppData } from "../../stores/lifecycle";
import { toastTitles } from "../../ui/testing";
import { clearToasts } from "../../ui/toasts";
import { cancelFollowedLogin, cancelFollowedLoginForRestart } from "./login-follow";
import { engineAction, engineNotice, installProgressOf } from "./operations";
import { runEngineAction } from "./run-action";

type Listener = (body: unknown) => void;

/** A main process whose answers the test gives. */
function createMainProcess() {
  const asked: { readonly member: string; readonly payload: unknown }[] = [];
  // Resolvers of open requests in the order they were asked. Answering shifts the first one off,
  // so after a restart the first answer ends the old sign-in and the second ends the new one.
  const answers: ((result: EngineResult) => void)[] = [];
  // Install steps and sign-in output share this one set, so a pushed body reaches the listeners of
  // both kinds.
  const listeners = new Set<Listener>();
  const listen = (listener: Listener) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  const request = (member: string) => (payload: unknown) => {
    asked.push({ member, payload });
    // Control messages, such as a cancel, and status checks are answered at once and never join
    // the queue. A leftover resolver of theirs would swallow the answer meant for a later sign-in.
    const isControl = typeof payload === "object" && payload !== null && "action" in payload;
    if (isControl || member === "engineStatus") return Promise.resolve({ ok: true, code: 0 });
    return new Promise<EngineResult>((resolve) => answers.push(resolve));
  };
  const members = ["engineInstall", "engineLogin", "engineStatus"].map((name) => [name, request(name)]);
  const bridge = {
    ...Object.fromEntries(members),
    features: {},
    onEngineInstallStep: listen,
    onEngineLoginOutput: listen,
  } as unknown as MivoBridge;
  return {
    bridge,
    asked,
    /** Answers the request that waits longest. */
    answer: (result: EngineResult) => answers.shift()?.(result),
    push(body: object) {
      for (const listener of listeners) listener(body);
    },
    /** What the sign-in command says. */
    say(id: EngineId, output: string) {
      // Echoes the operation id of the latest sign-in request, where it had one, so that the
      // output belongs to that run. A sign-in must have been asked for first, as the lookup fails
      // on undefined.
      const operation = asked.findLast(({ member }) => member === "engineLogin")?.payload as object;
      this.push({ id, output, ...("operation_id" in operation && { operation_id: operation.operation_id }) });
    },
  };
}

let main: ReturnType<typeof createMainProcess>;
/**
 * Shared by all tests; clearing the mocks after each one empties its calls, so an expectation
 * can't be met by an earlier test.
 */
const refresh = vi.fn(async () => {});

beforeEach(() => {
  testPage();
  main = createMainProcess();
  setBridgeSource(main.bridge);
});
afterEach(() => {
  resetAppData();
  clearToasts();
  setBridgeSource(null);
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

// Only the install that ended with code 0 keeps a state, "finishing". The other three leave no
// action behind, and only the failed one raises a toast.
it.each<[string, EngineResult, state: string | undefined, notice: unknown, toast: readonly string[]]>([
  ["worked", { ok: true, code: 0, step: "script" }, "finishing", undefined, []],
  ["is left to the person", { ok: true, code: null, step: "browser" }, undefined, undefined, []],
  [
    "could not be downloaded",
    { ok: true, code: null, step: "browser", downloadFailed: true },
    undefined,
    "downloadFailed",
    [],
  ],
  [
    "failed",
    { ok: false, error: "failed", detail: "No space left" },
    undefined,
    { detail: "No space left" },
    ["engines.install.failedTitle"],
  ],
])("shows an install that %s", async (_case, result, state, notice, toasts) => {
  // The action begins before the first await inside the run, so "installing" can be read right
  // after the call. The run then stays open until the answer is given.
  const done = runEngineAction("codex", "install", { refresh });
  expect(engineAction("codex")?.state).toBe("installing");
  main.push({ id: "codex", step: "script", index: 1, count: 2, percent: 40 } satisfies InstallStepEvent);
  expect(installProgressOf("codex")?.percent).toBe(40);
  main.answer(result);
  await done;
  expect(engineAction("codex")?.state).toBe(state);
  expect(engineNotice("codex")).toEqual(notice);
  expect(toastTitles()).toEqual(toasts);
});

// An `ok` result with code 1 means that the command ran but signed nobody in, so it counts as a
// failure just as an error does.
it.each<[string, EngineId, output: string, EngineResult, toast: readonly string[]]>([
  ["signs in with a dialog", "claude", "Open this page", { ok: true, code: 0 }, ["engines.signIn.done"]],
  ["signs in without one", "codex", "", { ok: true, code: 0 }, ["engines.signIn.done"]],
  [
    "ends early with a dialog",
    "claude",
    "error: login was not accepted",
    { ok: true, code: 1 },
    ["engines.signIn.failed"],
  ],
  ["ends early without one", "codex", "", { ok: true, code: 1 }, ["engines.signIn.failed"]],
  ["waited too long", "antigravity", "", { ok: false, error: "expired" }, ["engines.signIn.expired"]],
])("tells of an app that %s", async (_case, engine, output, result, toasts) => {
  const done = runEngineAction(engine, "logIn", { refresh });
  expect(engineAction(engine)?.state).toBe("loggingIn");
  if (output !== "") main.say(engine, output);
  main.answer(result);
  await done;
  expect(engineAction(engine)).toBeUndefined();
  expect(toastTitles()).toEqual(toasts);
  // Holds for all five rows: the apps are looked at again after a failed sign-in too.
  expect(refresh).toHaveBeenCalledWith(true, false, engine);
});

it("ends a cancelled sign-in without a word, and begins anew where the person wants that", async () => {
  const cancelled = runEngineAction("copilot", "logIn", { refresh });
  // The cancel message gets its own answer at once, but the run goes on until the sign-in request
  // itself is answered below.
  cancelFollowedLogin("copilot");
  expect(main.asked.at(-1)?.payload).toMatchObject({ action: "cancel" });
  main.answer({ ok: false, error: "failed" });
  await cancelled;
  expect(toastTitles()).toEqual([]);

  const restarted = runEngineAction("antigravity", "logIn", { refresh });
  cancelFollowedLoginForRestart("antigravity");
  main.answer({ ok: false, error: "failed" });
  // A cancel message carries no `id`, so this match waits for a newly sent request.
  await vi.waitFor(() => expect(main.asked.at(-1)?.payload).toMatchObject({ id: "antigravity" }));
  expect(engineAction("antigravity")?.state).toBe("loggingIn");
  main.answer({ ok: true, code: 0 });
  await restarted;
});
