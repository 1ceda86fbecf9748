import { z } from "zod";
import {
  IceServersSchema,
  PhoneCallReadinessSchema,
  PhoneCallRequestSchema,
  RuntimeInstanceIdSchema,
} from "./protocol";

// How a phone reaches a Runtime: by requests to one address of the relay, which passes them on. The answer to the start
// of a call stays open as long as the call, and has a message for the phone on each line.

export const PHONE_CALLS_PATH = "/phone-calls";

/** Whom a phone would call. */
export const PhoneCallPlaceSchema = z.object({
  runtime_id: z.string(),
  instance_id: RuntimeInstanceIdSchema,
  /** Null while the application is closed. */
  phone_call: PhoneCallReadinessSchema.nullable(),
});
export type PhoneCallPlace = z.infer<typeof PhoneCallPlaceSchema>;

/** A phone's request, with the way that the relay lends to a call that starts. */
export const RelayedPhoneRequestSchema = z.strictObject({
  request: PhoneCallRequestSchema,
  way: IceServersSchema.optional(),
});
export type RelayedPhoneRequest = z.infer<typeof RelayedPhoneRequestSchema>;
