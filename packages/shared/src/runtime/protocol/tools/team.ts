import { z } from "zod";
import { MessageKindSchema } from "../events";
import { MessageIdSchema, SessionIdSchema } from "../ids";
import { defineTools } from "./define";
import { MAX_MESSAGE_LENGTH } from "./sessions";

const words = () => z.string().min(1).max(MAX_MESSAGE_LENGTH);

/** What coworkers do with one another. The application starts sessions in its own way. */
export const teamTools = defineTools({
  spawn: {
    input: () => z.object({ prompt: words(), harness: z.string().min(1).optional() }),
    output: () => z.object({ session_id: SessionIdSchema, harness: z.string() }),
  },
  post: {
    input: () =>
      z.object({
        /**
         * A teammate's name or session, the session of a helper or of whoever started one, or "group:" and the group of
         * the thread for the teammate whose name the subject begins with, who then joins the thread.
         */
        to: z.string().min(1).max(256),
        kind: MessageKindSchema.exclude(["worker_update"]).default("note"),
        subject: z.string().min(1).max(256),
        body: words(),
      }),
    output: () => z.object({ message_id: MessageIdSchema }),
  },
});
