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

it("has another engine hear all of a recording whose own one dies, and no third", async () => {
  const report = vi.fn();
  const heard: (readonly number[])[][] = [];
  const dies = () => Promise.reject(new Error("The engine has ended"));
  const start = async (): Promise<SpeechStream> => {
    const sound: (readonly number[])[] = [];
    heard.push(sound);
    return {
      feed: async (pcm) => (sound.push(pcm) > 2 && heard.length === 1 ? dies() : ""),
      score: async () => 0.5,
      finish: async () => (heard.length === 2 ? "hello" : dies()),
    };
  };
  const { session } = setUp({ engine: { start, reuseWarm: () => null, stop: vi.fn() }, report });
  const record = async () => {
    await session.request(begin());
    for (const sequence of [0, 1, 2, 3]) expect(await session.request(feed(sequence))).toEqual(OK);
    return session.request(finish());
  };
  expect(await record()).toEqual({ ok: true, text: "hello" });
  expect(heard.map(({ length }) => length)).toEqual([3, 4]);
  expect(report).toHaveBeenCalledOnce();
  expect(await record()).toMatchObject({ ok: false, error: "error", failure: { reason: "native_failure" } });
  expect(heard.map(({ length }) => length)).toEqual([3, 4, 4, 4]);
});

function openPage() {
  const { on, emit } = createEmitter<PageEvents>();
  const page = { on, isDestroyed: () => false, send: vi.fn() };
  return { ...page, emit, page: page as unknown as HostPage };
}

it("belongs to one page, and gives what was said there to the page that is loaded anew in its place", async () => {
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
  const unheard = gate.request(one.page, feed(1, "c"));
  one.emit("did-start-navigation", { ...navigation, isSameDocument: false });
  await unheard;
  for (const _page of ["next", "the one after"])
    expect(await gate.request(one.page, finish("c"))).toEqual({ ok: true, text: "hello" });
  expect(one.send.mock.calls).toEqual([notice("a")]);
  expect(await gate.request(other.page, begin("d"))).toEqual(OK);
});
