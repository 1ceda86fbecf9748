import { z } from "zod";
import { knownTextOrAbsent } from "./enums";
import { RequestIdSchema } from "./ids";

/** Why the Runtime holds a message back instead of giving it to the AI app at once. */
export const HELD_REASONS = [
  "waiting_for_turn_end",
  "needs_approval",
  "waiting_for_answer",
  "waiting_for_turn_gate",
  "waiting_for_start",
  "waiting_for_send",
  "session_stalled",
] as const;
export type HeldReason = (typeof HELD_REASONS)[number];

/** The fields that every record about a held or queued message carries. */
export const HeldSendShape = {
  reason: knownTextOrAbsent(HELD_REASONS),
  /** What released the message. */
  released_by: z.string().min(1).optional(),
  /** The permission request that holds the message back. */
  approval: z.strictObject({ request_id: RequestIdSchema, tool: z.string(), input: z.string() }).optional(),
};
