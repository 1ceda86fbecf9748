/*
 * Tests a dictation session from start to end with everything around it replaced: the microphone,
 * the timer, the main process and the places where text and failures go. setUp records the
 * requests in sent and all that the person would notice in told, so a test can check both the
 * contents and the order. Functions such as hear, timeUp and unplug let a test set off what would
 * otherwise come from outside.
 */
import type { DictationSpeechReply, DictationSpeechRequest } from "@mivo/shared/dictation/contract";
import { expect, it, vi } from "vitest";
import type { SoundFrame } from "../voice/microphone";
import { createDictationSession } from "./session";

/**
 * May answer at once or later, so a test can also hold a request back or never answer it.
 */
type Answer = (request: DictationSpeechRequest) => DictationSpeechReply | Promise<DictationSpeechReply>;
const OK: DictationSpeechReply = { ok: true, text: "" };

/** A session with a microphone that the test speaks into, and a desktop that answers as told. */
function setUp(answer: Answer = ({ action }) => ({ ok: true, text: action === "finish" ? " hello " : "" })) {
  const sent: DictationSpeechRequest[] = [];
  const told: string[] = [];
  let hear = (_frame: SoundFrame) => {};
  let unplug = () => {};
  let endRecording = () => {};
  let timeUp = () => {};
  const microphone = {
    /** What the worklet still holds when it is stopped. */
    rest: [] as SoundFrame[],
    stop: vi.fn(async (drain?: boolean) => {
      // Sound is handed over only when draining is asked for, as at a normal finish; a plain stop
      // loses it.
      if (drain) for (const frame of microphone.rest) hear(frame);
    }),
    refusal: undefined as Error | undefined,
  };
  const session = createDictationSession({
    async request(request) {
      sent.push(request);
      return answer(request);
    },
    // Passes the microphone on through onOpen before it returns, so the session knows of it as
    // early as it can.
    async capture(onFrame, onLost, _signal, onOpen) {
      if (microphone.refusal) throw microphone.refusal;
      unplug = onLost;
      hear = onFrame;
      onOpen?.(microphone);
      return microphone;
    },
    ready: () => void told.push("ready"),
    // Keeps the callback in place of starting a timer; the test calls it through timeUp when the
    // recording is to reach its limit.
    schedule(run) {
      timeUp = run;
      return () => {};
    },
    observeCancel(listener) {
      // Uses the id from the first request, which is "begin", since the session makes its ids
      // itself and reacts only to its own.
      endRecording = () => listener(sent[0]?.sessionId ?? "");
      return () => {};
    },
    insert: (text) => void told.push(text),
    failure: (kind) => void told.push(kind),
  });
  const actions = () => sent.map((request) => request.action);
  return {
    session,
    sent,
    told,
    microphone,
    actions,
    // The wrappers look the callbacks up when they are called. The session sets them during start,
    // so handing out the variables here would give the test the empty functions from the
    // beginning.
    hear: (frame: SoundFrame) => hear(frame),
    endRecording: () => endRecording(),
    timeUp: () => timeUp(),
    unplug: () => unplug(),
  };
}

it("sends all that was heard, in order and one after the other, before it asks for the text", async () => {
  let inFlight = 0;
  const page = setUp(async ({ action }) => {
    // A request waits for a microtask before it is counted out. If a second one were sent
    // meanwhile, the count would be 2 and the check would fail.
    inFlight += 1;
    expect(inFlight).toBe(1);
    await null;
    inFlight -= 1;
    return { ok: true, text: action === "finish" ? " hello " : "" };
  });
  await page.session.start();
  expect(page.session.getSnapshot()).toBe("listening");
  page.hear([0.1]);
  page.hear([0.2]);
  // Comes in only while finish drains the microphone, and must still be sent before the text is
  // asked for.
  page.microphone.rest = [[0.3]];
  await page.session.finish();
  const feeds = page.sent.flatMap((request) => (request.action === "feed" ? [request] : []));
  // A row is the sequence number followed by the samples: the frame with 0.3 came in while
  // draining and still gets number 2.
  expect(feeds.map(({ sequence, pcm }) => [sequence, ...pcm])).toEqual([
    [0, 0.1],
    [1, 0.2],
    [2, 0.3],
  ]);
  expect(page.actions().at(-1)).toBe("finish");
  expect(page.told).toEqual(["ready", "hello"]);
  expect(page.session.getSnapshot()).toBe("draft");
  page.session.clear();
  expect(page.session.getSnapshot()).toBe("idle");
});

it.each([
  ["it gets too long", "timeUp"],
  ["the microphone is unplugged", "unplug"],
] as const)("ends a recording by itself when %s", async (_case, happens) => {
  const page = setUp();
  await page.session.start();
  // Neither test calls finish itself; the session has to do it when the timer runs out or the
  // microphone is lost.
  page[happens]();
  await vi.waitFor(() => expect(page.told).toEqual(["ready", "hello"]));
});

const withMicrophoneError = (name: string) => {
  const page = setUp();
  // The session tells these errors apart by name alone, so a plain error with the name changed
  // will do.
  page.microphone.refusal = Object.assign(new Error("no"), { name });
  return page;
};
it.each([
  ["the desktop refuses the microphone", () => setUp(() => ({ ok: false, error: "blocked" })), "blocked"],
  ["another recording runs", () => setUp(() => ({ ok: false, error: "busy" })), "error"],
  ["the browser refuses the microphone", () => withMicrophoneError("NotAllowedError"), "blocked"],
  ["there is no microphone", () => withMicrophoneError("NotFoundError"), "silent"],
] as const)("says what is wrong when %s", async (_case, open, kind) => {
  const page = open();
  await page.session.start();
  expect(page.told).toEqual([kind]);
  expect(page.session.getSnapshot()).toBe("idle");
  // "cancel" is sent even when "begin" was refused, because every failure ends the recording on
  // both sides.
  expect(page.actions()).toEqual(["begin", "cancel"]);
});

it("stops at once when sound could not be taken, or when there is too much of it", async () => {
  const refusing = setUp(({ action }) => (action === "feed" ? { ok: false, error: "error" } : OK));
  await refusing.session.start();
  refusing.hear([0]);
  // Queued behind the first frame. By the time its turn comes the recording has been dropped, so
  // just one "feed" is sent.
  refusing.hear([0]);
  await vi.waitFor(() => expect(refusing.told).toEqual(["ready", "error"]));
  expect(refusing.actions()).toEqual(["begin", "feed", "cancel"]);

  // The first "feed" is never answered, so the samples that wait only grow in number.
  const stuck = setUp(({ action }) => (action === "feed" ? new Promise(() => {}) : OK));
  await stuck.session.start();
  const minute = Array.from({ length: 960_000 }, () => 0);
  // Six frames make 5,760,000 samples, which is more than the session lets wait. The failure comes
  // at once within the call, so there is nothing to await before the check.
  for (let count = 0; count < 6; count += 1) stuck.hear(minute);
  expect(stuck.told).toEqual(["ready", "error"]);
  expect(stuck.microphone.stop).toHaveBeenCalled();
});

it("leaves the message alone when the person cancels, hears nothing more, or the desktop ends it", async () => {
  const cancelled = setUp();
  await cancelled.session.start();
  // Not awaited yet, so that the cancel falls into the middle of it. The promise still has to
  // settle, and no text may come of it.
  const finishing = cancelled.session.finish();
  cancelled.session.cancel();
  await finishing;
  expect(cancelled.told).toEqual(["ready"]);

  const silent = setUp(() => OK);
  await silent.session.start();
  await silent.session.finish();
  expect(silent.told).toEqual(["ready", "silent"]);

  const ended = setUp();
  await ended.session.start();
  ended.endRecording();
  expect(ended.session.getSnapshot()).toBe("idle");
  // No "cancel" goes out, as the main process ended the recording itself and knows already.
  expect(ended.actions()).toEqual(["begin"]);
});
