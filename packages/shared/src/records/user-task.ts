import { z } from "zod";
import { SessionIdSchema } from "../runtime/protocol/ids";
import { IdSchema, recordSchema } from "./envelope";

export const USER_TASK_TITLE_MAX = 200;
export const USER_TASK_DETAILS_MAX = 2000;

/** A to-do that a coworker put on the person's list. */
export const UserTaskSchema = recordSchema({
  session_id: SessionIdSchema,
  coworker_id: IdSchema,
  project_id: IdSchema.nullable(),
  title: z.string().min(1).max(USER_TASK_TITLE_MAX),
  details: z.string().min(1).max(USER_TASK_DETAILS_MAX).nullable(),
  /** The coworker's own id for the request. */
  request_id: z.string().min(1).max(128),
  /** The event of the session after which the coworker asked. */
  after_seq: z.int().nonnegative(),
  created_at: z.string().min(1),
});
export type UserTask = z.infer<typeof UserTaskSchema>;
