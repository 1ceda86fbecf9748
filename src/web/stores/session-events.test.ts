import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { beforeEach, expect, it, vi } from "vitest";
import { continuesLog, type EventLog } from "./event-log";
import { applyTextDeltas, getLiveText } from "./live-text";
import {
  appendSessionEvents,
  dropCopiedEvents,
  getAllSessionEvents,
  getSessionEvents,
  onNewSessionEvents,
  resetSessionEvents,
  subscribeSessionEvents,
} from "./session-events";
import { resetSessionStores } from "./sessions";

beforeEach(resetSessionStores);

const text = (seq: number, messageId?: string): SessionEvent => ({
  type: "text",
  seq,
  at: seq,
  payload: { text: `${seq}`, message_id: messageId ?? null },
});
const done = (seq: number): SessionEvent => ({ type: "done", seq, at: seq, payload: { summary: null } });
const texts = (...seqs: number[]) => seqs.map((seq) => text(seq));
const seqsOf = (log: EventLog) => [...log].map(({ seq }) => seq);

it.each([
  ["in order", [[1, 2, 3], [4]], [1, 2, 3, 4], [1, 2, 3, 4]],
  [
    "overlapping",
    [
      [1, 2, 3],
      [2, 3, 4, 5],
    ],
    [1, 2, 3, 4, 5],
    [1, 2, 3, 4, 5],
  ],
  ["repeated within a batch", [[5, 5, 6]], [5, 6], [5, 6]],
  ["late", [[8, 9], [7]], [7, 8, 9], [8, 9, 7]],
  [
    "late and repeated",
    [
      [2, 6],
      [4, 3, 4, 6, 7],
    ],
    [2, 3, 4, 6, 7],
    [2, 6, 4, 3, 7],
  ],
])("keeps events that come %s by number, each told once", (_case, batches, held, told) => {
  const heard: number[] = [];
  const stop = onNewSessionEvents((added) => {
    for (const events of added.values()) heard.push(...events.map(({ seq }) => seq));
  });
  for (const batch of batches) appendSessionEvents("a", texts(...batch));
  stop();
  expect(seqsOf(getSessionEvents("a"))).toEqual(held);
  expect(heard).toEqual(told);
});

it("leaves every log that was handed out as it was", () => {
  appendSessionEvents("a", texts(1, 2));
  const early = getSessionEvents("a");
  appendSessionEvents("a", texts(4));
  const later = getSessionEvents("a");
  appendSessionEvents("a", texts(3));
  const sorted = getSessionEvents("a");

  expect([early, later, sorted].map(seqsOf)).toEqual([
    [1, 2],
    [1, 2, 4],
    [1, 2, 3, 4],
  ]);
  expect([early.at(-1)?.seq, early.at(2), early.slice(1, 9).length, early.slice(-1)[0]?.seq]).toEqual([
    2,
    undefined,
    1,
    2,
  ]);
  expect(early.findLast(() => true)?.seq).toBe(2);
  expect([continuesLog(later, early), continuesLog(early, later), continuesLog(sorted, later)]).toEqual([
    true,
    false,
    false,
  ]);
});

it("tells of a session's events only whoever listens to that session", () => {
  const [ofA, ofB] = [vi.fn(), vi.fn()];
  const stops = [subscribeSessionEvents("a", ofA), subscribeSessionEvents("b", ofB)];
  appendSessionEvents("b", texts(1));
  const logOfB = getAllSessionEvents().get("b");
  appendSessionEvents("a", texts(1, 2, 3));
  appendSessionEvents("a", texts(2));
  for (const stop of stops) stop();
  expect([ofA, ofB].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  expect(getAllSessionEvents().get("b")).toBe(logOfB);
});

it.each([
  ["does not reach", 12, [20]],
  ["joins", 11, [1, 2, 10, 20]],
])("drops copied events when the newest page %s them", (_case, firstSeq, held) => {
  appendSessionEvents("a", texts(1, 2, 10), "copy");
  appendSessionEvents("a", texts(20));
  dropCopiedEvents("a", firstSeq);
  expect(seqsOf(getSessionEvents("a"))).toEqual(held);
});

const delta = (index: number, piece: string, message_id = "m1") => ({
  session_id: "a",
  message_id,
  index,
  delta: piece,
});

it.each([
  ["whole", [delta(0, "a"), delta(1, "b"), delta(2, "c")], "abc", false],
  ["with a gap", [delta(0, "a"), delta(2, "c"), delta(3, "d")], "a", true],
  ["with a repeat", [delta(0, "a"), delta(1, "b"), delta(1, "b"), delta(2, "c")], "ab", true],
  ["from the middle", [delta(4, "x"), delta(5, "y")], "", true],
  ["anew after an outage", [delta(0, "a"), delta(2, "c"), delta(0, "abc"), delta(1, "d")], "abcd", false],
  ["of a second block", [delta(0, "a"), delta(0, "z", "m2")], "z", false],
])("puts live text together that comes %s", (_case, deltas, written, frozen) => {
  applyTextDeltas(deltas);
  expect(getLiveText("a")).toMatchObject({ text: written, frozen, next: (deltas.at(-1)?.index ?? 0) + 1 });
});

it("goes on with live text while older history arrives", () => {
  appendSessionEvents("a", texts(8));
  applyTextDeltas([delta(0, "a")]);
  appendSessionEvents("a", [text(1), done(2)]);
  applyTextDeltas([delta(1, "b")]);
  expect(getLiveText("a")?.text).toBe("ab");
});

it("ends live text with its own block or its turn, for good", () => {
  applyTextDeltas([delta(0, "a")]);
  appendSessionEvents("a", [text(1, "m0")]);
  expect(getLiveText("a")).toBeDefined();
  appendSessionEvents("a", [text(2, "m1")]);
  applyTextDeltas([delta(1, "b")]);
  expect(getLiveText("a")).toBeUndefined();
  applyTextDeltas([delta(0, "c", "m2")]);
  appendSessionEvents("a", [done(3)]);
  expect(getLiveText("a")).toBeUndefined();
  resetSessionEvents();
});
