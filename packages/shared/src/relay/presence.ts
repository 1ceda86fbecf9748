import { z } from "zod";
import { PhoneCallReadinessSchema } from "../phone/protocol";

const DisplayName = z
  .string()
  .max(255)
  .regex(/^[\p{L}\p{N} ._-]+$/u);

/** One Runtime as the relay knows it. */
export const RuntimePresenceSchema = z.object({
  runtime_id: z.string(),
  last_seen_at: z.string().optional(),
  runtime_name: DisplayName.optional(),
  /** The computer's name. */
  host_name: DisplayName.optional(),
});
export type RuntimePresence = z.infer<typeof RuntimePresenceSchema>;

export const RelayStateSchema = z.enum([
  "disabled",
  "logged_out",
  "connecting",
  "online",
  "backoff",
  "replaced",
  "login_required",
  "stopped",
]);
export type RelayState = z.infer<typeof RelayStateSchema>;

export const RelayStatusReplySchema = z.discriminatedUnion("ok", [
  z.strictObject({ ok: z.literal(true), state: RelayStateSchema }),
  z.strictObject({ ok: z.literal(false) }),
]);
export type RelayStatusReply = z.infer<typeof RelayStatusReplySchema>;

export const RelayLoginReplySchema = z.discriminatedUnion("ok", [
  z.strictObject({
    ok: z.literal(true),
    state: RelayStateSchema,
    /** The other computer's Runtime, when the person left the relay to it. */
    kept: RuntimePresenceSchema.optional(),
  }),
  z.strictObject({ ok: z.literal(false), error: z.enum(["denied", "expired", "failed"]) }),
]);
export type RelayLoginReply = z.infer<typeof RelayLoginReplySchema>;

/** The code that the person confirms in the browser. */
export const RelayVerificationSchema = z.strictObject({ userCode: z.string().min(1) });
export type RelayVerification = z.infer<typeof RelayVerificationSchema>;

/** Another computer's Runtime holds the relay for this account. */
export const RelayReplacementSchema = z.object({
  type: z.literal("replacement"),
  runtime: RuntimePresenceSchema,
});
export type RelayReplacement = z.infer<typeof RelayReplacementSchema>;

/** Whether this computer takes the relay over. */
export const RelayReplaceAnswerSchema = z.strictObject({ replace: z.boolean() });

/** The person's Runtime on the relay. Open, since the relay may tell more; the Runtime in it is plain. */
export const RelayPresenceSchema = z.looseObject({
  relay: z.boolean(),
  runtime: RuntimePresenceSchema.extend({
    last_seen_at: z.iso.datetime({ offset: true }),
    phone_call: PhoneCallReadinessSchema.optional().catch(undefined),
  }).nullable(),
  runtime_online: z.boolean(),
});
