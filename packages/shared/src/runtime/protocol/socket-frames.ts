import { z } from "zod";
import { RuntimeErrorCodeSchema } from "./error-codes";
import { SessionEventSchema } from "./events";
import { SessionIdSchema, TextIdSchema } from "./ids";
import { StatusOutputSchema } from "./status";

// The event socket: one JSON object per text message. All frames are strict.

const SeqSchema = z.int().min(1);
const CountSchema = z.int().min(0);

/** The first frame on every socket. */
export const SocketAuthSchema = z.strictObject({ type: z.literal("auth"), token: z.string() });

export const SocketClientMessageSchema = z.discriminatedUnion("type", [
  /** Asks for the session's events after that number, and for its text as it is written. */
  z.strictObject({ type: z.literal("subscribe"), session_id: SessionIdSchema, after_seq: CountSchema }),
  z.strictObject({ type: z.literal("unsubscribe"), session_id: SessionIdSchema }),
  /** Asks for the statuses of all sessions. */
  z.strictObject({ type: z.literal("subscribe_sessions") }),
  z.strictObject({ type: z.literal("subscribe_records") }),
]);
export type SocketClientMessage = z.infer<typeof SocketClientMessageSchema>;

const RecordChangeShape = {
  collection: z.string(),
  id: z.string(),
  version: CountSchema,
  created_at: CountSchema.optional(),
};
/** A record changed; its value is read with the records tools. */
export const RecordChangeSchema = z.strictObject(RecordChangeShape);
export type RecordChange = z.infer<typeof RecordChangeSchema>;

export const SocketServerMessageSchema = z.discriminatedUnion("type", [
  /** The token was accepted; subscriptions may be sent. */
  z.strictObject({ type: z.literal("ready") }),
  z.strictObject({
    type: z.literal("event"),
    session_id: SessionIdSchema,
    /** Repeats the event's own number. */
    seq: SeqSchema,
    event: SessionEventSchema,
  }),
  /** A piece of a text that is being written. Index 0 starts the text. */
  z.strictObject({
    type: z.literal("text_delta"),
    session_id: SessionIdSchema,
    message_id: TextIdSchema,
    index: CountSchema,
    delta: z.string(),
  }),
  z.strictObject({ type: z.literal("session"), status: StatusOutputSchema }),
  /** The Runtime put off looking for AI apps; null ends that. */
  z.strictObject({ type: z.literal("discovery_delay"), reason: z.literal("memory_pressure").nullable() }),
  z.strictObject({ type: z.literal("record"), ...RecordChangeShape }),
  z.strictObject({ type: z.literal("error"), code: RuntimeErrorCodeSchema, message: z.string() }),
]);
export type SocketServerMessage = z.infer<typeof SocketServerMessageSchema>;
export type SocketFrame<Type extends SocketServerMessage["type"]> = Extract<
  SocketServerMessage,
  { readonly type: Type }
>;
