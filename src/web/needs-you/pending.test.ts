import { expect, it } from "vitest";
import { buildTranscript, type PermissionRecord } from "../chat/transcript/model/model";
import { EMPTY_LOG, mergeEvents } from "../stores/event-log";
import { answer, ask, call, eventsOf, SESSION, type Step, uuid } from "../stores/sample-session";
import type { PermissionDecision } from "../stores/send-queue";
import { openPermissionsOfSession } from "./open-requests";
import { mergeHelperPermissionQueue, somethingElseWaits } from "./pending";
import { request, status } from "./sample-board";

const id = (number: number) => `req_${uuid(number)}`;
const logOf = (steps: readonly Step[]) => mergeEvents(EMPTY_LOG, eventsOf(steps)).log;
const question = {
  request_id: id(9),
  expires_at: 400_000,
  limits: { max_questions: null, max_options: null },
  questions: [{ id: "colour", text: "Which colour?", options: [], multi_select: false }],
} as never;

it.each<
  [name: string, steps: readonly Step[], asks: object, decided: readonly number[], open: readonly number[]]
>([
  ["nothing", [], {}, [], []],
  ["what only the status knows", [], { pending_permission: request(1) }, [], [1]],
  ["nothing that the person has answered here", [], { pending_permission: request(1) }, [1], []],
  [
    "each request from the open one on",
    [ask(1), answer(1, "allow"), ask(2), ask(3)],
    { pending_permission: request(2) },
    [],
    [2, 3],
  ],
  ["the next one", [ask(2), ask(3)], { pending_permission: request(2) }, [2], [3]],
  [
    "a permission that only the status knows before the question",
    [call("a")],
    { pending_permission: request(1), pending_question: question },
    [],
    [1, 9],
  ],
])("finds open %s", (_name, steps, asks, decided, open) => {
  const decisions = new Map(decided.map((number): [string, PermissionDecision] => [id(number), "allow"]));
  const session = { sessionId: SESSION, status: status(SESSION, asks), events: logOf(steps) };
  const found = openPermissionsOfSession({ ...session, decisions, project: "" });
  expect(found.map(({ requestId }) => requestId)).toEqual(open.map(id));
});

it("has the one who asked first answered first, and says how many wait behind", () => {
  const events = logOf([ask(1), ask(2)]);
  const model = buildTranscript({ harness: "claude", events, outgoing: [], openRequestId: id(1) });
  const asked = (sessionId: string, at: number) => ({
    sessionId,
    permission: { requestId: sessionId, at, waiting: 0, pending: true } as PermissionRecord,
  });
  const pendingOf = ({ turns }: typeof model) =>
    turns.flatMap(({ permissions }) => permissions.flatMap((each) => (each.pending ? [each.waiting] : [])));

  const first = mergeHelperPermissionQueue(model, SESSION, [asked("late", 5000), asked("early", 500)]);
  expect(first).toMatchObject({
    helper: { sessionId: "early", permission: { waiting: 3 } },
    later: ["late"],
  });
  expect(pendingOf(first.model)).toEqual([]);
  expect([somethingElseWaits(first, "early"), somethingElseWaits(first, null)]).toEqual([true, true]);

  const then = mergeHelperPermissionQueue(model, SESSION, [asked("late", 5000)]);
  expect([then.helper, then.later, pendingOf(then.model)]).toEqual([null, ["late"], [2]]);
  const again = mergeHelperPermissionQueue(model, SESSION, [asked("late", 5000)]);
  expect(again.model.turns[0]).toBe(then.model.turns[0]);
});
