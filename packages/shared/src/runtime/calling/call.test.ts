import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { z } from "zod";
import { activityBreadcrumbs, forgetActivity } from "../../report/activity";
import { type HandledContext, installHandledReporter } from "../../report/handled";
import { chatTools } from "../protocol/tools/chats";
import type { RuntimeTool } from "../protocol/tools/define";
import { recordTools } from "../protocol/tools/records";
import { sessionTools } from "../protocol/tools/sessions";
import { syncTools } from "../protocol/tools/sync";
import {
  callerOver,
  DELIVERY_UNCONFIRMED,
  type RuntimeCaller,
  type RuntimeCallOptions,
  type RuntimeConnection,
  type ToolResult,
} from "./call";
import { clientError, protocolError } from "./connection-errors";
import { installRuntimePort } from "./port";
import { currentPowerEpoch, installPowerPage, pagePowerEpoch } from "./power-epoch";
import { addRelayWait, clearRelayWaits, relayWaits } from "./relay-wait";

const TOOLS = { ...recordTools, ...syncTools, ...sessionTools, ...chatTools };
const ReplySchema = z.object({ value: z.int() });
const REPLY: ToolResult = { structuredContent: { value: 1 } };
const NO_ANSWER = { code: "runtime_unreachable", message: "The Runtime did not answer" };

const timeout = () => clientError("REQUEST_TIMEOUT", "Request timed out");
const closed = () => clientError("CONNECTION_CLOSED", "Connection closed");
const unfetched = () => new TypeError("Failed to fetch");
const refused = (code: string) => protocolError("No", { code, message: "No", details: { reason: "x" } });
const rateLimited = (retryAfterMs?: number): ToolResult => ({
  isError: true,
  structuredContent: { error: { data: { code: "relay_rate_limited", message: "Slow down" } } },
  _meta: { retryAfterMs },
});

type Outcome = ToolResult | (() => unknown);

/** A connection that answers as told, and its calls in the order in which they came. */
function connection(
  name: string,
  outcomes: Outcome[],
  sent: string[],
  more: Partial<RuntimeConnection> = {},
) {
  const state = { epoch: 0, is: "connected" as "connected" | "reconnecting" | "closed" };
  const caller = callerOver({
    async callTool(request) {
      sent.push(`${name} ${request.name}`);
      const outcome = outcomes.shift() ?? REPLY;
      if (typeof outcome !== "function") return outcome;
      throw outcome();
    },
    connectionEpoch: () => state.epoch,
    connectionState: () => state.is,
    ...more,
  });
  return { caller, state };
}

let sleep: () => void = () => {};
let sent: string[] = [];
let reports: HandledContext[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  sent = [];
  reports = [];
  forgetActivity(activityBreadcrumbs());
  installHandledReporter((_error, context) => reports.push(context));
  const bridge = {
    onPowerEvent(listener: (event: unknown) => void) {
      sleep = () => listener("resume");
      return () => {};
    },
  };
  installPowerPage({ bridge: () => bridge, isHidden: () => false, onVisibilityChange: () => () => {} });
  pagePowerEpoch();
});
afterEach(() => {
  currentPowerEpoch(null);
  installHandledReporter(() => {});
  installRuntimePort({});
  vi.useRealTimers();
});

const call = (
  caller: RuntimeCaller,
  name: string,
  options?: RuntimeCallOptions,
  args: Record<string, unknown> = {},
) => {
  const known = TOOLS[name as keyof typeof TOOLS] as RuntimeTool | undefined;
  const tool: RuntimeTool = { input: () => z.looseObject({}), ...known, name, output: () => ReplySchema };
  return caller.call(tool, args, options);
};

const codes = () => activityBreadcrumbs().map(({ data }) => ("code" in data ? data.code : undefined));

describe("a call that failed", () => {
  // What happens to the connection and the computer while the first dispatch is out.
  type Fate = "alive" | "lost" | "closed" | "slept" | "aborted";
  type Road = "same" | "wake" | "reopen" | "none";

  it.each<[tool: string, failure: () => unknown, fate: Fate, sentAgainOver: Road, code: string]>([
    ["records_get", unfetched, "alive", "same", "ok"],
    ["records_get", unfetched, "slept", "none", "runtime_unreachable"],
    ["records_get", unfetched, "aborted", "none", "runtime_unreachable"],
    ["records_list", unfetched, "alive", "none", "runtime_unreachable"],
    ["events", timeout, "alive", "wake", "ok"],
    ["events", timeout, "lost", "reopen", "ok"],
    ["events", timeout, "slept", "none", "runtime_unreachable"],
    ["events", timeout, "aborted", "none", "internal_error"],
    ["events", closed, "closed", "none", "runtime_unreachable"],
    ["records_get", closed, "closed", "reopen", "ok"],
    ["records_get", closed, "lost", "reopen", "ok"],
    ["records_get", closed, "alive", "none", "runtime_unreachable"],
    ["records_put", closed, "lost", "none", "runtime_unreachable"],
    ["records_put", timeout, "lost", "none", "runtime_unreachable"],
    ["sync", timeout, "alive", "none", "internal_error"],
    ["send", timeout, "alive", "none", "internal_error"],
    ["send", timeout, "slept", "none", "runtime_unreachable"],
    ["status", () => refused("session_not_found"), "alive", "none", "session_not_found"],
    ["status", () => refused("session_not_found"), "slept", "none", "session_not_found"],
  ])("%s, %o, connection %s: sent again over %s, then %s", async (tool, failure, fate, road, code) => {
    const abort = new AbortController();
    const { caller: next } = connection("next", [], sent);
    const { caller, state } = connection(
      "first",
      [
        () => {
          if (fate === "lost") state.epoch += 1;
          if (fate === "closed") state.is = "closed";
          if (fate === "slept") sleep();
          if (fate === "aborted") abort.abort();
          return failure();
        },
      ],
      sent,
      {
        reconnect: async () => next,
        recoverAfterWake: (isConnected) => (isConnected ? Promise.resolve(next) : null),
      },
    );
    const result = await call(caller, tool, { signal: abort.signal, retryLocalRecordFetch: true });

    const again = { same: `first ${tool}`, wake: `next ${tool}`, reopen: `next ${tool}`, none: undefined };
    expect(sent).toEqual([`first ${tool}`, again[road]].filter((line) => line !== undefined));
    expect(result.ok ? "ok" : result.error.code).toBe(code);
    expect(codes()).toEqual([code]);
    // A connection that was silently dead is worth knowing of, even where the call got through.
    const isReported = road === "wake" || !result.ok;
    expect(reports.length > 0).toBe(isReported);
  });

  it("is sent a second time at most, whatever fails then", async () => {
    const { caller: next } = connection("next", [closed], sent);
    const { caller, state } = connection("first", [unfetched, closed, closed], sent, {
      reconnect: async () => next,
    });
    state.is = "closed";
    const again = { retryLocalRecordFetch: true };
    expect(await call(caller, "records_get", again)).toMatchObject({ ok: false });
    expect(await call(caller, "records_get", again)).toMatchObject({ ok: false });
    expect(sent).toEqual(["first", "first", "first", "next"].map((name) => `${name} records_get`));
  });

  it("gives up with its own failure when the next connection fails or the person does not wait", async () => {
    const abort = new AbortController();
    const { caller, state } = connection("first", [timeout, timeout], sent);
    state.is = "reconnecting";
    const reconnectingBy = (reconnect: RuntimeConnection["reconnect"]) =>
      callerOver({ ...caller.connection, reconnect });
    const broken = reconnectingBy(() => Promise.reject(new Error("no daemon")));
    expect(await call(broken, "events")).toMatchObject({ ok: false, error: NO_ANSWER });

    const waiting = call(
      reconnectingBy(() => new Promise(() => {})),
      "events",
      {
        signal: abort.signal,
      },
    );
    await vi.advanceTimersByTimeAsync(10);
    abort.abort();
    expect(await waiting).toMatchObject({ ok: false, error: NO_ANSWER });
    expect(sent).toHaveLength(2);
  });
});

describe("a message with a key", () => {
  const keyed = { key: "k" };

  it("is unconfirmed after a time-out, and certainly refused only by the Runtime itself", async () => {
    const outcomes: Outcome[] = [
      timeout,
      () => refused("session_busy"),
      () => refused("delivery_uncertain"),
      { isError: true },
    ];
    const { caller } = connection("c", outcomes, sent);
    expect(await call(caller, "send", {}, keyed)).toMatchObject({ error: DELIVERY_UNCONFIRMED });
    expect(await call(caller, "send", {}, keyed)).toMatchObject({ definitiveRefusal: true });
    for (const _ of [1, 2])
      expect(await call(caller, "send", {}, keyed)).not.toHaveProperty("definitiveRefusal");
  });

  it("says when nothing was sent", async () => {
    const { caller } = connection("c", [], sent);
    expect(await call(caller, "send", { canDispatch: () => false }, keyed)).toEqual({
      ok: false,
      error: { code: "internal_error", message: "The Runtime returned an unexpected result" },
      dispatchSkipped: true,
    });
    expect([sent, codes()]).toEqual([[], []]);
  });
});

describe("the relay's limit", () => {
  it("is waited out twice, for as long as the relay asks", async () => {
    const { caller } = connection("c", [rateLimited(), rateLimited(90_000), rateLimited(5000)], sent);
    const result = call(caller, "status");
    await vi.advanceTimersByTimeAsync(999);
    expect(sent).toHaveLength(1);
    expect(relayWaits.getSnapshot()).toHaveLength(1);
    await vi.advanceTimersByTimeAsync(1);
    expect(sent).toHaveLength(2);
    await vi.advanceTimersByTimeAsync(59_999);
    expect(sent).toHaveLength(2);
    await vi.advanceTimersByTimeAsync(1);
    expect(await result).toMatchObject({ error: { code: "relay_rate_limited" }, retryAfterMs: 5000 });
    expect(relayWaits.getSnapshot()).toEqual([]);
  });

  it("is left to whoever refreshes first, and no longer waited for once the call is cancelled", async () => {
    const abort = new AbortController();
    const { caller } = connection("c", [rateLimited(7), rateLimited()], sent);
    const refreshing = await call(caller, "records_put", { refreshBeforeRelayRetry: true });
    expect(refreshing).toMatchObject({ retryAfterMs: 7 });
    const waiting = call(caller, "status", { signal: abort.signal });
    await vi.advanceTimersByTimeAsync(10);
    abort.abort();
    expect(await waiting).toMatchObject({ error: NO_ANSWER });
    expect(relayWaits.getSnapshot()).toEqual([]);
    expect(reports.at(-1)).toMatchObject({ expected: "cancel" });
  });

  it("is forgotten with its connection, while later waits stay", () => {
    const endEarlierWait = addRelayWait(1000);
    clearRelayWaits();
    const endWait = addRelayWait(2000);
    endEarlierWait();
    expect(relayWaits.getSnapshot()).toEqual([2000]);
    endWait();
    expect(relayWaits.getSnapshot()).toEqual([]);
  });
});

it("names the fields of a reply that does not fit, and leaves the report to whoever asks for it", async () => {
  const { caller } = connection("c", [{ structuredContent: {} }], sent);
  const result = await call(caller, "status", { deferRefusalReport: true });
  expect(result).toMatchObject({ diagnostic: "status: internal_error; schema paths: value" });
  expect(reports).toEqual([]);
  if (!result.ok) result.report?.();
  expect(reports).toMatchObject([{ site: "runtime.status", failure: { kind: "schema" } }]);
});

it("sends nothing while the page shows its saved copy", async () => {
  installRuntimePort({ isReadOnly: () => true });
  const { caller } = connection("c", [], sent);
  const error = { code: "runtime_unreachable", message: "The Runtime is unreachable" };
  expect(await call(caller, "status")).toEqual({ ok: false, error });
  expect([sent, codes(), reports]).toEqual([[], [], []]);
});

it.each<[tool: string, code: string, args: Record<string, unknown>, isAnswer: boolean]>([
  ["resume", "invalid_state", { warm: true }, true],
  ["resume", "invalid_state", {}, false],
  ["records_put", "record_version_conflict", { if_version: 1 }, true],
  ["records_put", "record_version_conflict", {}, false],
  ["records_put", "forbidden", { collection: "projects" }, true],
  ["records_delete", "record_version_conflict", {}, true],
  ["spawn", "forbidden", { cwd: "/" }, false],
  ["chat_read", "session_not_found", {}, true],
  ["chat_read", "path_not_found", {}, false],
  ["status", "session_not_found", {}, false],
])("a refused %s (%s) with %o is an answer: %s", async (tool, code, args, isAnswer) => {
  const [field = "x"] = Object.keys(args);
  const refusal = protocolError("No", { code, message: "No", details: { field } });
  const { caller } = connection("c", [() => refusal], sent);
  expect(await call(caller, tool, {}, args)).toMatchObject({ ok: false, error: { code } });
  expect(reports).toHaveLength(isAnswer ? 0 : 1);
});
