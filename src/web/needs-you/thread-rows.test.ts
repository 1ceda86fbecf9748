import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { expect, it } from "vitest";
import { EMPTY_LOG, mergeEvents } from "../stores/event-log";
import { done, eventsOf, failed, type Step, said, text, uuid } from "../stores/sample-session";
import { chat, status, thread } from "./sample-board";
import { buildThreadRow } from "./thread-rows";

interface Moment {
  readonly steps?: readonly Step[];
  readonly status?: Partial<SessionStatus>;
  readonly readAt?: number;
  readonly readPlace?: number;
  readonly started?: boolean;
  readonly watched?: boolean;
}

let sessions = 0;

/** The row of a thread with one chat; its events come a second apart. */
function rowAt({
  steps = [],
  status: told,
  readAt = 0,
  readPlace,
  started = false,
  watched = false,
}: Moment) {
  sessions += 1;
  const id = `session-${sessions}`;
  const { value } = thread("t", "shop", "ana", { last_read_at: readAt, last_read_place: readPlace });
  const asked = { started_by_message_id: `msg_${uuid(1)}`, first_message: "Could you look?" };
  const log = mergeEvents(EMPTY_LOG, eventsOf(steps)).log;
  return buildThreadRow(
    { id: "t", value, chats: [chat(id, "ana", { thread_id: "t", ...(started && asked) })], sessionIds: [id] },
    {
      statusOf: () => told && status(id, told),
      stateOf: () => undefined,
      logOf: () => log,
      coworkerName: () => undefined,
      waitingIn: () => 0,
      watched: watched ? "t" : null,
    },
  );
}

const relayed: Step = [
  "message",
  {
    message_id: `msg_${uuid(2)}`,
    seq: 1,
    from_session: `ses_${uuid(3)}`,
    from_harness: "claude",
    kind: "note",
    subject: "The plan",
  },
];

it.each<[name: string, moment: Moment, unread: boolean]>([
  ["an answer", { steps: [text("Done")] }, true],
  ["an answer that was read", { steps: [text("Done")], readAt: 1000 }, false],
  ["an answer that is being read", { steps: [text("Done")], watched: true }, false],
  ["an answer of which only the status tells", { status: { last_event_at: 5000 } }, true],
  [
    "an answer that came after the clock was put back",
    { status: { last_event_at: 5000, last_place: 8 }, readAt: 9000, readPlace: 7 },
    true,
  ],
  ["a message that shows where it was written", { steps: [relayed], status: { last_event_at: 1000 } }, false],
  [
    "the message of a teammate that started the chat",
    {
      steps: [said("Could you look?", 1, { author: "coworker" })],
      status: { last_event_at: 1000 },
      started: true,
    },
    false,
  ],
])("tells whether %s is news", (_name, moment, unread) => expect(rowAt(moment).unread).toBe(unread));

it.each<[name: string, moment: Moment, badge: string | null]>([
  ["at work", { status: { state: "running" } }, "status.working"],
  ["done", { steps: [done], status: { state: "done" } }, "status.done"],
  ["failed, and nobody knows why yet", { status: { state: "failed" } }, null],
  ["failed", { steps: [failed("No")], status: { state: "failed" } }, "status.stopped"],
  [
    "ended with the Runtime",
    { steps: [failed("daemon restarted")], status: { state: "failed" } },
    "status.paused",
  ],
])("says how a thread stands that is %s", (_name, moment, badge) =>
  expect(rowAt(moment).badge?.key ?? null).toBe(badge),
);

it("shows what was said last, without what the application added", () => {
  const words =
    "Look\n\n<shared_documents>\nI am sharing these documents with you:\n- /a.pdf\n</shared_documents>";
  expect(rowAt({ steps: [text("Hello"), said(words), done] })).toMatchObject({
    preview: "Look",
    latest: { at: 3000 },
  });
});
