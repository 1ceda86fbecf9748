import { z } from "zod";
import { IdSchema } from "../../../records/envelope";
import { defineTools, type ToolAnswer, type ToolArgumentsOf } from "./define";

export const lifecycleTools = defineTools({
  /** Archives, brings back or removes what the person has in Mivo, with all that belongs to it. */
  app_lifecycle: {
    input: () =>
      z.object({
        target: z.enum(["chat", "project", "task", "coworker"]),
        action: z.enum(["archive", "restore", "remove"]),
        id: IdSchema,
        /** The person knows that work is stopped for it. */
        confirmed: z.boolean(),
      }),
    output: () =>
      z.discriminatedUnion("state", [
        /** `dismissed`: how many open to-dos went with it. */
        z.object({ state: z.literal("done"), dismissed: z.int().min(0) }),
        /** A request in this chat must be answered first. */
        z.object({ state: z.literal("blocked"), chat_id: z.string() }),
        z.object({ state: z.literal("confirm") }),
        /** It came part of the way, and may be tried again. */
        z.object({ state: z.literal("partial") }),
      ]),
  },
});

export type LifecycleRequest = ToolArgumentsOf<typeof lifecycleTools.app_lifecycle>;
export type LifecycleReply = ToolAnswer<typeof lifecycleTools.app_lifecycle>;
