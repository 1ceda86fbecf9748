import { z } from "zod";
import { TrimmedTextSchema } from "../records/envelope";
import { RecurrenceSchema } from "../records/trained-task";
import { USER_TASK_DETAILS_MAX, USER_TASK_TITLE_MAX } from "../records/user-task";

// Coworkers ask Mivo for some things through shared state: they write a request under one key of their session and
// read the answer to it under another. Pages put these keys into instructions, the Runtime answers them.

/** What stands before the session's id in the keys of each kind of request. */
export const STATE_REQUEST_KEYS = {
  schedule: { request: "mivo/schedule-request/", result: "mivo/schedule-result/" },
  "user-task": { request: "mivo/user-task-request/", result: "mivo/user-task-result/" },
  "memory-suggestion": {
    request: "mivo/memory-suggestion-request/",
    result: "mivo/memory-suggestion-result/",
  },
} as const;
export type StateRequestKind = keyof typeof STATE_REQUEST_KEYS;

export const requestKey = (kind: StateRequestKind, sessionId: string): string =>
  `${STATE_REQUEST_KEYS[kind].request}${sessionId}`;
export const resultKey = (kind: StateRequestKind, sessionId: string): string =>
  `${STATE_REQUEST_KEYS[kind].result}${sessionId}`;

/** Stands for the session in instructions that are written before there is one. */
export const OWN_SESSION = "<your Runtime session id>";

/** The coworker's own id for a request; the result names it. */
const RequestNameSchema = z.string().min(1).max(128);

/** Any text may name a task, so that a wrong name is answered as such. */
const ofTask = { id: RequestNameSchema, skill: z.string().min(1) };

/** Asks for a schedule of one of the coworker's trained tasks, where the session works. */
export const ScheduleRequestSchema = z.discriminatedUnion("action", [
  z.strictObject({ ...ofTask, action: z.literal("set"), schedule: RecurrenceSchema }),
  z.strictObject({ ...ofTask, action: z.enum(["pause", "resume", "remove"]) }),
]);
export type ScheduleRequest = z.infer<typeof ScheduleRequestSchema>;

/** Asks for a to-do on the person's list. */
export const UserTaskStateRequestSchema = z.strictObject({
  id: RequestNameSchema,
  title: TrimmedTextSchema.max(USER_TASK_TITLE_MAX),
  details: z.string().trim().max(USER_TASK_DETAILS_MAX).nullish(),
});
export type UserTaskStateRequest = z.infer<typeof UserTaskStateRequestSchema>;

export const MEMORY_NOTE_SECTION_MAX = 120;
export const MEMORY_NOTE_TEXT_MAX = 2000;
const LineSchema = TrimmedTextSchema.regex(/^[^\r\n]*$/);

/** Asks for a line in the project's MEMORY.md. */
export const MemoryNoteRequestSchema = z.strictObject({
  id: RequestNameSchema,
  section: LineSchema.max(MEMORY_NOTE_SECTION_MAX),
  text: LineSchema.max(MEMORY_NOTE_TEXT_MAX),
});
export type MemoryNoteRequest = z.infer<typeof MemoryNoteRequestSchema>;

/** What a rejected request may be told, beside the schedule checker's own messages. */
export const REJECTED = { task: "no_such_task", request: "invalid_request" } as const;

/** The answer to a request; it names the request by its `id`. */
const StateResultSchema = z.discriminatedUnion("status", [
  /** Of a schedule that runs: when it does so next. */
  z.strictObject({ id: z.string(), status: z.literal("applied"), next_run_at: z.string().optional() }),
  /** A memory note that waits for the person's decision. */
  z.strictObject({ id: z.string(), status: z.literal("stored") }),
  z.strictObject({ id: z.string(), status: z.literal("rejected"), reason: z.string() }),
]);
export type StateResult = z.infer<typeof StateResultSchema>;
