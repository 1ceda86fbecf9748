import { expect, it, vi } from "vitest";
import { createEmitter } from "../../../platform/desktop-host/src/events";
import type { HostPage, PageEvents } from "../host";
import { createSenderSpeechSessions } from "./sender-sessions";
import { createSpeechSession, type SessionRequest, type SpeechSessionOptions } from "./speech-session";
import type { SpeechStream } from "./utility-engine";

function setUp(options: Partial<SpeechSessionOptions> = {}) {
  let load = (_stream: SpeechStream) => {};
  const stream: SpeechStream = {
    feed: vi.fn(async () => ""),
    score: async () => 0.5,
    finish: async () => "hello",
  };
  const loaded = new Promise<SpeechStream>((resolve) => {
    load = resolve;
  });
  const engine = { start: vi.fn(() => loaded), reuseWarm: () => null, stop: vi.fn() };
  const session = createSpeechSession({
    engine,
    isQuitting: () => false,
    permission: async () => true,
    modelAvailable: async () => true,
    modelPath: async () => "/model",
    report: vi.fn(),
    ...options,
  });
  return { session, engine, stream, load: () => load(stream) };
}

const begin = (sessionId = "a"): SessionRequest => ({ action: "begin", sessionId });
const finish = (sessionId = "a"): SessionRequest => ({ action: "finish", sessionId });
const feed = (sequence: number, sessionId = "a"): SessionRequest => ({
  action: "feed",
  sessionId,
  sequence,
  pcm: [0, 0.5],
});
const OK = { ok: true, text: "" };

it("takes sound while the model still loads, one piece at a time, and nobody else's meanwhile", async () => {
  const { session, stream, load } = setUp();
  expect(await session.request(begin())).toEqual(OK);
  expect(await session.request(begin("b"), { skipPermission: true })).toMatchObject({ error: "busy" });
  const first = session.request(feed(0));
  expect(await session.request(feed(1))).toEqual({ ok: false, error: "busy" });
  load();
  expect(await first).toEqual(OK);
  expect(await session.request(feed(1))).toEqual(OK);
  expect(stream.feed).toHaveBeenCalledTimes(2);
  expect(await session.request(finish())).toEqual({ ok: true, text: "hello" });
  expect(await session.request(begin("b"))).toEqual(OK);
});

it("ends a recording of which a piece is missing", async () => {
  const { session, engine, load } = setUp();
  load();
  await session.request(begin());
  expect(await session.request(feed(1))).toMatchObject({ failure: { reason: "sequence_mismatch" } });
  expect(engine.stop).toHaveBeenCalled();
  expect(await session.request(feed(0))).toMatchObject({ failure: { reason: "stale_session" } });
});

it.each([
  ["blocked", { permission: async () => false }],
  ["unavailable", { modelAvailable: async () => false }],
] as const)("says when it is %s, and is free again", async (error, options) => {
  const { session } = setUp(options);
  for (const id of ["a", "b"]) expect(await session.request(begin(id))).toEqual({ ok: false, error });
});

it("tells the recording that waits why the model could not be used", async () => {
  const report = vi.fn();
  const { session } = setUp({ modelPath: async () => null, report });
  await session.request(begin());
  expect(await session.request(feed(0))).toMatchObject({ ok: false, error: "error" });
  expect(report).toHaveBeenCalledOnce();
  expect(report.mock.calls[0]?.[0]).toMatchObject({ failure: { reason: "model_verification" } });
});

function openPage() {
  const { on, emit } = createEmitter<PageEvents>();
  const page = { on, isDestroyed: () => false, send: vi.fn() };
  return { ...page, emit, page: page as unknown as HostPage };
}

it("belongs to one page, until that page shows something else", async () => {
  const { session, load } = setUp();
  load();
  const gate = createSenderSpeechSessions(session, vi.fn(), true);
  const [one, other] = [openPage(), openPage()];
  await gate.request(one.page, begin("a"));
  expect(await gate.request(other.page, begin("b"))).toEqual({ ok: false, error: "busy" });
  expect(await gate.request(other.page, finish("a"))).toEqual({ ok: false, error: "error" });

  expect(await gate.request(one.page, begin("c"))).toEqual(OK);
  const notice = (sessionId: string) => ["mivo:dictation-speech", { action: "cancel", sessionId }];
  expect(one.send.mock.calls).toEqual([notice("a")]);

  const navigation = { url: "", isMainFrame: true };
  one.emit("did-start-navigation", { ...navigation, isSameDocument: true });
  expect(await gate.request(one.page, feed(0, "c"))).toEqual(OK);
  one.emit("did-start-navigation", { ...navigation, isSameDocument: false });
  expect(one.send.mock.calls).toEqual([notice("a"), notice("c")]);
  expect(await gate.request(other.page, begin("d"))).toEqual(OK);
});
