/*
 * Runs the trace functions against a real Sentry client and looks at the finished transactions.
 * The client's last hook puts each one into a shared list and holds it back from the transport.
 * Every test starts with an empty list and a new client on the current scope. Sending is
 * asynchronous, so the tests wait for a number of transactions before they compare names, outcomes
 * and statuses.
 */
import { randomUUID } from "node:crypto";
import type { CriticalTrace } from "@mivo/shared/report/telemetry";
import {
  Client,
  type ClientOptions,
  createTransport,
  type Event,
  getCurrentScope,
  type TransactionEvent,
} from "@sentry/core";
import { beforeEach, expect, it } from "vitest";
import type { HostApp } from "../../host";
import {
  beginDesktopStartup,
  createWebStartupTrace,
  finishDesktopStartup,
  setTraceSampler,
  startTraceSpan,
  takeTraceSpan,
  traceOutcome,
  traceSampleRate,
} from "./traces";

/** A client that keeps what it would send. */
class TestClient extends Client {
  /**
   * Widens the base class's protected constructor, so that the test can create a client.
   */
  public constructor(options: ClientOptions) {
    super(options);
  }
  override eventFromException = async (): Promise<Event> => ({});
  override eventFromMessage = async (): Promise<Event> => ({});
}

let sent: TransactionEvent[] = [];
beforeEach(() => {
  sent = [];
  const options: ClientOptions = {
    dsn: "http://key@127.0.0.1:1/1",
    integrations: [],
    stackParser: () => [],
    tracesSampleRate: 1,
    traceLifecycle: "static",
    transport: (transport) => createTransport(transport, async () => ({})),
    // Returning null discards the transaction once it has been recorded.
    beforeSendTransaction(event) {
      sent.push(event);
      return null;
    },
  };
  const client = new TestClient(options);
  getCurrentScope().setClient(client);
  client.init();
});

/**
 * The count is the total since the test began, not the number of new transactions: the consent
 * test waits for 1 and then for 3.
 */
const outcomes = async (count: number) => {
  await expect.poll(() => sent.length).toBe(count);
  return sent.map(({ transaction, contexts }) => [
    transaction,
    contexts?.trace?.data?.["desktop.outcome"],
    contexts?.trace?.status,
  ]);
};

it("measures the start once, from the process's first moment", async () => {
  const listeners: (() => void)[] = [];
  // Collects listeners whatever their event, and the test later fires them all as if the app were
  // quitting.
  const app = {
    on(_event: string, listener: (...args: never[]) => void) {
      listeners.push(listener as () => void);
      return () => {};
    },
  } as unknown as HostApp;
  beginDesktopStartup(Promise.resolve(true), app);
  finishDesktopStartup();
  // Neither a second finish nor the quit listeners may add a transaction or change the outcome.
  finishDesktopStartup();
  for (const quit of listeners) quit();
  expect(await outcomes(1)).toEqual([["desktop.startup", "success", "ok"]]);
  // Both sides are in seconds, and a precision of 0 digits allows a difference of less than half a
  // second.
  expect(sent[0]?.start_timestamp).toBeCloseTo(Date.now() / 1000 - process.uptime(), 0);
});

it("tells how an operation ended and passes its failure on", async () => {
  // A result with ok: false counts as an error although nothing was thrown.
  await traceOutcome("desktop.report.problem", async () => ({ ok: false }));
  const failing = traceOutcome("desktop.report.problem", async () => {
    throw new Error("no");
  });
  await expect(failing).rejects.toThrow("no");
  const end = startTraceSpan("desktop.runtime.connect");
  end();
  // The first call settles the outcome, so this one changes nothing.
  end("error");
  expect(await outcomes(3)).toEqual([
    ["desktop.report.problem", "error", "internal_error"],
    ["desktop.report.problem", "error", "internal_error"],
    ["desktop.runtime.connect", "success", "ok"],
  ]);
});

it("builds the page's start from its stages and leaves impossible ones out", async () => {
  const handle = createWebStartupTrace();
  const stage = (start_ms: number, end_ms: number) =>
    ({ sync_stage: "account", outcome: "error", start_ms, end_ms }) as const;
  const message: CriticalTrace = {
    type: "critical_trace",
    id: randomUUID(),
    path: "web.startup",
    stage: "start",
    startup: { elapsed_ms: 0, spans: [] },
  };
  handle(message);
  // Neither a repeated start nor an end with the same id but another path may touch the open
  // trace.
  handle(message);
  handle({ ...message, path: "desktop.chat.open", stage: "success" });
  // With 100 ms elapsed only 10 to 40 is possible: 50 to 101 ends too late, and 9 to 8 ends before
  // it starts. The stage keeps its own error inside a successful trace.
  handle({
    ...message,
    stage: "success",
    startup: { elapsed_ms: 100, spans: [stage(10, 40), stage(50, 101), stage(9, 8)] },
  });
  // This trace gets no end, so clear() closes it as cancelled, with status ok.
  handle({ ...message, id: randomUUID(), path: "desktop.chat.open" });
  handle.clear();
  expect(await outcomes(2)).toEqual([
    ["web.startup", "success", "ok"],
    ["desktop.chat.open", "cancelled", "ok"],
  ]);
  expect(sent[0]?.spans).toMatchObject([
    { description: "web.startup.stage", status: "internal_error", data: { sync_stage: "account" } },
  ]);
});

it("lets a trace leave only under the consent it was started under", async () => {
  let isLive = true;
  expect(traceSampleRate()).toBe(0.1);
  // Started before there is a candidate. It still arrives, because the test client samples at 1.
  startTraceSpan("desktop.runtime.connect")();
  await outcomes(1);
  const candidate = {
    user: { id: "me", org: "us" },
    consent: {},
    live: () => isLive,
    reserve: async () => true,
  };
  setTraceSampler(() => candidate);
  expect(traceSampleRate()).toBe(1);
  startTraceSpan("desktop.runtime.connect")();
  startTraceSpan("desktop.runtime.connect")();
  await outcomes(3);
  const [without, first, second] = sent as [Event, Event, Event];
  // Three answers differ: undefined for a trace without a candidate or one already taken, the
  // candidate itself on the first take, and null once its consent is no longer live.
  expect(await takeTraceSpan(without)).toBeUndefined();
  expect(await takeTraceSpan(first)).toBe(candidate);
  expect(await takeTraceSpan(first)).toBeUndefined();
  isLive = false;
  expect(await takeTraceSpan(second)).toBeNull();
  // The sampler outlives a test, so it is put back to giving no candidate.
  setTraceSampler(() => undefined);
});
