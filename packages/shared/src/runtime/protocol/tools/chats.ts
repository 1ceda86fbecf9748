import { z } from "zod";
import { IdSchema } from "../../../records/envelope";
import { SessionIdSchema } from "../ids";
import { defineTools, type ToolOutput } from "./define";
import { AppScopeSchema } from "./scope";

export const chatTools = defineTools({
  /** What was said in a chat, a page at a time, or around one message. */
  chat_read: {
    input: () =>
      z.object({
        chat_id: IdSchema,
        session_id: SessionIdSchema.optional(),
        seq: z.int().min(1).optional(),
        cursor: z.string().max(2048).optional(),
        limit: z.int().min(1).optional(),
        app_scope: AppScopeSchema.optional(),
      }),
    output: () => z.object({ entries: z.array(z.unknown()), next_cursor: z.string().max(2048).nullable() }),
    accountScope: "always",
    absentCodes: ["session_not_found"],
  },
});

export type ChatPage = ToolOutput<typeof chatTools.chat_read>;
