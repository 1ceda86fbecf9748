import { randomUUID } from "node:crypto";
import {
  MemoryNoteRequestSchema,
  REJECTED,
  requestKey,
  resultKey,
  ScheduleRequestSchema,
  STATE_REQUEST_KEYS,
  type StateRequestKind,
  type StateResult,
  type UserTaskStateRequest,
  UserTaskStateRequestSchema,
} from "@mivo/shared/runtime/state-requests";
import { type JsonValue, parseJson } from "@mivo/shared/values/json";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { takeMemoryNote } from "../memory/project-memory";
import { refuse } from "../refusal";
import { changeSchedule } from "./schedule-requests";
import { createSharedState, type StateEntry } from "./state";

// Coworkers ask for schedules, to-dos and memory notes by writing a value under a key of their session. The answer is
// there, with the records that follow from it, as soon as the request is written.

const KINDS = Object.keys(STATE_REQUEST_KEYS) as StateRequestKind[];
const MAX_VALUE_BYTES = 16 * 1024;

type Answer = (context: RuntimeContext, session: string, request: unknown) => StateResult | null;

/** Null for a request that is none of its kind. */
const answering =
  <Request>(
    schema: z.ZodType<Request>,
    answer: (context: RuntimeContext, session: string, request: Request) => StateResult,
  ): Answer =>
  (context, session, value) => {
    const request = schema.safeParse(value);
    return request.success ? answer(context, session, request.data) : null;
  };

const ANSWERS: Readonly<Record<StateRequestKind, Answer>> = {
  schedule: answering(ScheduleRequestSchema, changeSchedule),
  "user-task": answering(UserTaskStateRequestSchema, addTodo),
  "memory-suggestion": answering(MemoryNoteRequestSchema, takeMemoryNote),
};

const IdSchema = z.object({ id: z.string() });
const idOf = (value: unknown): string => IdSchema.safeParse(value).data?.id ?? "";

/** The group in which a session keeps its values. */
function groupOf({ sessions }: RuntimeContext, session: string, named: string | undefined): string {
  const status = sessions.status(session) ?? refuse("session_not_found", "The session does not exist");
  if (named !== undefined && named !== status.group_id)
    refuse("forbidden", `A session uses the values of its own group, which is ${status.group_id}`);
  if (status.parent_session_id !== null)
    refuse("forbidden", "A helper asks for nothing itself: tell whoever started you what is needed");
  return status.group_id;
}

const keysOf = (session: string): readonly string[] =>
  KINDS.flatMap((kind) => [requestKey(kind, session), resultKey(kind, session)]);

/** Takes a request and answers it. Gives the version of the value. */
export function writeState(
  context: RuntimeContext,
  session: string,
  {
    key,
    value,
    group_id,
  }: { readonly key: string; readonly value: JsonValue; readonly group_id?: string | undefined },
): number {
  const group = groupOf(context, session, group_id);
  const kind = KINDS.find((known) => requestKey(known, session) === key);
  if (!kind)
    refuse(
      "forbidden",
      `Your session writes only under ${KINDS.map((known) => requestKey(known, session)).join(", ")}`,
    );
  if (Buffer.byteLength(JSON.stringify(value)) > MAX_VALUE_BYTES)
    refuse("value_too_large", "The value is too large", { max_bytes: MAX_VALUE_BYTES });
  const state = createSharedState(context.database, context.now);
  // Some models write an object as text.
  const request = typeof value === "string" ? parseJson(value) : value;
  return context.database
    .transaction(() => {
      const version = state.set(group, key, value, session);
      const answerKey = resultKey(kind, session);
      const id = idOf(request);
      // The same request again, because its answer was lost, is no second one.
      if (id !== "" && idOf(state.get(group, answerKey).value) === id) return version;
      const rejected: StateResult = { id, status: "rejected", reason: REJECTED.request };
      state.set(group, answerKey, ANSWERS[kind](context, session, request) ?? rejected, null);
      return version;
    })
    .immediate();
}

export function readState(
  context: RuntimeContext,
  session: string,
  { key, group_id }: { readonly key: string; readonly group_id?: string | undefined },
): StateEntry {
  const group = groupOf(context, session, group_id);
  if (!keysOf(session).includes(key))
    refuse("forbidden", `Your session reads only ${keysOf(session).join(", ")}`);
  return createSharedState(context.database, context.now).get(group, key);
}

/** All that a session has asked, and the answers. */
export function listState(
  context: RuntimeContext,
  session: string,
  { group_id }: { readonly group_id?: string | undefined },
): readonly StateEntry[] {
  const group = groupOf(context, session, group_id);
  const state = createSharedState(context.database, context.now);
  return keysOf(session)
    .map((key) => state.get(group, key))
    .filter(({ version }) => version > 0);
}

function addTodo(
  context: RuntimeContext,
  session: string,
  { id, title, details }: UserTaskStateRequest,
): StateResult {
  const { records, sessions, now } = context;
  const chat = sessions.placeOf(session);
  if (!chat) return { id, status: "rejected", reason: REJECTED.request };
  const { organization_id, user_id, coworker_id, project_id } = chat;
  records.write("user_tasks", randomUUID(), {
    version: 1,
    organization_id,
    user_id,
    session_id: session,
    coworker_id,
    project_id,
    title,
    details: details || null,
    request_id: id,
    after_seq: sessions.lastSeq(session),
    created_at: new Date(now()).toISOString(),
  });
  return { id, status: "applied" };
}
