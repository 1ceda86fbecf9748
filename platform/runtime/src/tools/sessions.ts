import { SessionModeSchema } from "@mivo/shared/runtime/protocol/enums";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import { QuestionReplySchema } from "@mivo/shared/runtime/protocol/questions";
import { ReadMessageSchema } from "@mivo/shared/runtime/protocol/tools";
import { z } from "zod";
import { refuse } from "../refusal";
import {
  AppScopeSchema,
  MAX_MESSAGE_LENGTH,
  SendRequestSchema,
  SpawnRequestSchema,
} from "../sessions/requests";
import { defineTool } from "./tool";

const SessionSchema = z.object({ session_id: SessionIdSchema });

export const spawn = defineTool({
  name: "spawn",
  description: "Start a session of a coworker, with its first message if there is one",
  audience: "app",
  input: SpawnRequestSchema,
  run: (request, { context }) => context.sessions.spawn(request),
});

const SendSchema = SendRequestSchema.partial({ message: true }).extend({
  permission_reply: z
    .object({
      request_id: z.string(),
      decision: z.enum(["allow", "deny"]),
      instead: z.string().min(1).max(MAX_MESSAGE_LENGTH).optional(),
    })
    .optional(),
  question_reply: QuestionReplySchema.optional(),
});

export const send = defineTool({
  name: "send",
  description: "Send a message to a session, or answer what it asks",
  audience: "app",
  input: SendSchema,
  run({ permission_reply, question_reply, message, ...request }, { context: { sessions } }) {
    if (permission_reply) {
      sessions.answerPermission(request.session_id, permission_reply);
      return {};
    }
    if (question_reply) {
      sessions.answerQuestion(request.session_id, question_reply);
      return {};
    }
    if (message === undefined)
      refuse("invalid_params", "A message or a reply is missing", { field: "message" });
    return sessions.send({ ...request, message, steer: false });
  },
});

export const steer = defineTool({
  name: "steer",
  description: "Send a message to a session that may change the course of the turn under way",
  audience: "app",
  input: SendRequestSchema,
  run: (request, { context }) => context.sessions.send({ ...request, steer: true }),
});

export const cancelSend = defineTool({
  name: "cancel_send",
  description: "Take back a message that still waits",
  audience: "app",
  input: SessionSchema.extend({ key: z.uuid() }),
  run: ({ session_id, key }, { context }) => context.sessions.cancelSend(session_id, key),
});

export const cancel = defineTool({
  name: "cancel",
  description: "Stop a session; it can be resumed",
  audience: "app",
  input: SessionSchema.extend({
    origin: z.literal("person").optional(),
    waiting_parent_id: SessionIdSchema.optional(),
  }),
  run: ({ session_id, origin }, { context }) => context.sessions.cancel(session_id, origin === "person"),
});

export const resume = defineTool({
  name: "resume",
  description: "Let a session that has ended take messages again",
  audience: "app",
  input: SessionSchema.extend({
    mode: SessionModeSchema.optional(),
    writable_dirs: z.array(z.string()).optional(),
    ask_paths: z.array(z.string()).optional(),
    warm: z.literal(true).optional(),
    app_scope: AppScopeSchema.optional(),
  }),
  async run({ session_id, ...options }, { context }) {
    await context.sessions.resume(session_id, options);
    return { session_id, state: "done" };
  },
});

export const status = defineTool({
  name: "status",
  description: "Where a session stands",
  audience: "app",
  input: SessionSchema.extend({
    app_scope: AppScopeSchema.optional(),
    app_membership: z.literal(true).optional(),
  }),
  run: ({ session_id }, { context }) =>
    context.sessions.status(session_id) ??
    refuse("session_not_found", "The session does not exist", { session_id }),
});

export const listSessionStatuses = defineTool({
  name: "list_session_statuses",
  description: "Where every session stands that can take a message",
  audience: "app",
  input: z.object({}),
  run: (_, { context }) => ({ sessions: context.sessions.statuses() }),
});

const EVENTS_PER_PAGE = 500;
const MAX_WAIT_S = 60;

export const events = defineTool({
  name: "events",
  description: "What happened in a session, a page at a time",
  audience: "app",
  input: SessionSchema.extend({
    since_seq: z.int().min(0).default(0),
    before_seq: z.int().min(1).optional(),
    /** How long to wait for an event when there is none yet. */
    wait_s: z.number().min(0).max(MAX_WAIT_S).default(0),
  }),
  async run({ session_id, since_seq, before_seq, wait_s }, { context, signal }) {
    const { sessions, notices } = context;
    if (!sessions.status(session_id))
      refuse("session_not_found", "The session does not exist", { session_id });
    if (before_seq !== undefined) {
      const page = sessions.eventsBefore(session_id, before_seq, EVENTS_PER_PAGE);
      const first = page[0]?.seq ?? 1;
      return { events: page, next_seq: page.at(-1)?.seq ?? 0, previous_seq: first > 1 ? first : null };
    }
    const read = () => sessions.eventsAfter(session_id, since_seq, EVENTS_PER_PAGE);
    let page = read();
    if (page.length === 0 && wait_s > 0) {
      await new Promise<void>((resolve) => {
        const done = () => {
          clearTimeout(timer);
          stopListening();
          signal.removeEventListener("abort", done);
          resolve();
        };
        const timer = setTimeout(done, wait_s * 1000);
        const stopListening = notices.subscribe((notice) => {
          if (notice.type === "event" && notice.session_id === session_id) done();
        });
        signal.addEventListener("abort", done);
      });
      page = read();
    }
    return { events: page, next_seq: page.at(-1)?.seq ?? since_seq };
  },
});

export const setMode = defineTool({
  name: "set_mode",
  description: "Change how freely a session acts",
  audience: "app",
  input: SessionSchema.extend({ mode: SessionModeSchema }),
  async run({ session_id, mode }, { context }) {
    await context.sessions.setMode(session_id, mode);
    return {};
  },
});

export const setModel = defineTool({
  name: "set_model",
  description: "Change the model of a session",
  audience: "app",
  input: SessionSchema.extend({ model: z.string().min(1).max(256), fast: z.boolean().optional() }),
  async run({ session_id, ...choice }, { context }) {
    await context.sessions.setModel(session_id, choice);
    return {};
  },
});

type MessageRow = { readonly body_json: string; readonly [column: string]: unknown };

export const readMessage = defineTool({
  name: "read_message",
  description: "A message between the sessions of a group",
  audience: "app",
  input: z.object({ message_id: z.string() }),
  run({ message_id }, { context: { database } }) {
    const row = database
      .prepare<[string], MessageRow>(
        `SELECT id AS message_id, group_id, seq, at, from_session AS "from", from_harness, to_address AS "to", kind,
           subject, body_json FROM messages WHERE id = ?`,
      )
      .get(message_id);
    if (!row) refuse("message_not_found", "The message does not exist", { message_id });
    return ReadMessageSchema.parse({ ...row, body: JSON.parse(row.body_json) });
  },
});
