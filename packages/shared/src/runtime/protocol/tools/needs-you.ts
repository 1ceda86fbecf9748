import { z } from "zod";
import { SessionIdSchema } from "../ids";
import { defineTools, type ToolAnswer, type ToolArgumentsOf } from "./define";

/** What became of one of the things that the person settled together. */
const NeedsThreadOutcomeSchema = z.object({
  id: z.string(),
  /** "changed": it is another one by now than the person saw. */
  status: z.enum(["done", "already_settled", "changed", "failed"]),
});
export type NeedsThreadOutcome = Readonly<z.infer<typeof NeedsThreadOutcomeSchema>>;

export const NeedsThreadActionResultSchema = z.object({ outcomes: z.array(NeedsThreadOutcomeSchema) });

const MAX_ITEMS = 1000;
const item = { id: z.string().min(1), session_id: SessionIdSchema };

export const needsYouTools = defineTools({
  /** Says yes to requests of a thread, or takes its to-dos off the person's list, several at once. */
  needs_thread_action: {
    input: () =>
      z.object({
        /** A thread, a chat outside threads, or a session outside chats. */
        thread_id: z.string().min(1),
        action: z.enum(["approve_requests", "dismiss_todos"]),
        items: z
          .array(
            z.union([
              z.strictObject({ ...item, request_id: z.string().min(1) }),
              z.strictObject({ ...item, if_version: z.int().positive() }),
            ]),
          )
          .min(1)
          .max(MAX_ITEMS),
        /** A repeated call with the same key gets the same answer, and does nothing again. */
        key: z.uuid(),
      }),
    output: () => NeedsThreadActionResultSchema,
  },
});

export type NeedsThreadAction = ToolArgumentsOf<typeof needsYouTools.needs_thread_action>;
export type NeedsThreadActionResult = ToolAnswer<typeof needsYouTools.needs_thread_action>;
