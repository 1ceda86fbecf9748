import { z } from "zod";
import { LOCALES } from "../../../i18n/locales";
import { IdSchema } from "../../../records/envelope";
import { ChangeContextSchema } from "../../../records/limit-change";
import { SessionIdSchema } from "../ids";
import { defineTools, type ToolInput } from "./define";
import { AppScopeSchema } from "./scope";

export const changeChatTools = defineTools({
  /** Starts a chat in which the person has a coworker change something about itself. */
  app_change_chat: {
    input: () =>
      z.object({
        coworker_id: IdSchema,
        /** What the request is about. */
        change_context: ChangeContextSchema,
        locale: z.enum(LOCALES),
        /** Another AI app than the coworker's own. */
        harness: z.string().min(1).optional(),
        app_scope: AppScopeSchema.optional(),
      }),
    output: () =>
      z.object({
        session_id: SessionIdSchema,
        /** The person's mode is not allowed on this computer, so that the chat asks first. */
        mode_recovered: z.literal(true).optional(),
      }),
    accountScope: "start",
    timed: true,
  },
});

export type ChangeChatRequest = ToolInput<typeof changeChatTools.app_change_chat>;
