import { z } from "zod";
import { SessionIdSchema } from "../ids";
import { defineTools } from "./define";

/** `apply_limit_policy`: whether the Runtime could apply the compiled limits of a session. */
export const LimitPolicyResultSchema = z.strictObject({
  status: z.enum(["verified", "failed"]),
  error: z.string().nullable(),
});

/** The error where the Runtime has yet to turn the limits into a policy. */
export const LIMITS_NOT_COMPILED = "The chat's limits are not compiled";

/** A limit as the caller has seen it. */
const seenLimit = { id: z.string().min(1), if_version: z.int().positive() };

export const limitTools = defineTools({
  /** Puts the compiled limits of a chat into force for its session. */
  apply_limit_policy: {
    input: () => z.object({ session_id: SessionIdSchema }),
    output: () => LimitPolicyResultSchema,
  },
  /** The person takes a limit away. "changed": it is not the one any more that they saw. */
  remove_limit: {
    input: () => z.object({ scope: z.enum(["project", "coworker"]), ...seenLimit }),
    output: () => z.object({ status: z.enum(["removed", "changed", "already_removed"]) }),
  },
  /** The person decides about a removal that a coworker asked for. */
  answer_limit_removal: {
    input: () => z.object({ ...seenLimit, decision: z.enum(["allow", "deny"]) }),
    output: () => z.object({ ok: z.literal(true) }),
    refusalsThatAnswer: ["record_version_conflict"],
  },
});
