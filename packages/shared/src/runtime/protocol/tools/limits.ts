import { z } from "zod";
import { SessionIdSchema } from "../ids";
import { LimitPolicyResultSchema } from "../tools";
import { defineTools } from "./define";

export const limitTools = defineTools({
  /** Puts the compiled limits of a chat into force for its session. */
  apply_limit_policy: {
    input: () => z.object({ session_id: SessionIdSchema }),
    output: () => LimitPolicyResultSchema,
  },
});
