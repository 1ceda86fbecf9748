import { z } from "zod";
import { ENDPOINTS } from "../bridge/endpoints";
import { PrivateEndpointAddressSchema } from "../runtime/private-endpoint";
import { SessionIdSchema } from "../runtime/protocol/ids";
import { utf8Length } from "../values/utf8";
import { VoiceLocaleSchema } from "../voice/contract";

// A phone call reaches the Runtime over the relay, and the desktop over a private socket, one JSON text
// per line. All objects here are strict unless marked plain; times are milliseconds since the epoch.

/** Bytes at which a line without its end closes the connection; also the most held while a call starts. */
export const PHONE_CALL_LINE_LIMIT = 65536;
/** Signals that one call may send. */
export const PHONE_CALL_SIGNAL_LIMIT = 256;
export const PHONE_CALL_SETUP_TIMEOUT_MS = 10000;

const textWithin = (bytes: number) => z.string().refine((text) => utf8Length(text) <= bytes);
const Time = z.int().positive();
const ByteCount = z.int().nonnegative();
const Uuid = z.uuid();
/** A chat's id is that of its first session. */
const ChatId = SessionIdSchema;

/** A conversation with the coworker, or speech written into the chat. */
export const PhoneCallModeSchema = z.enum(["brainstorm", "dictation"]);
export type PhoneCallMode = z.infer<typeof PhoneCallModeSchema>;

/** Changes whenever the Runtime starts anew. */
export const RuntimeInstanceIdSchema = z.string().regex(/^hin_[0-9a-f-]{36}$/);

const RuntimeAddress = {
  runtime_id: z.string().min(1).max(128),
  instance_id: RuntimeInstanceIdSchema,
};

// Setup: the speech model and the voice that a call needs.

export const PhoneCallSetupPartSchema = z.strictObject({
  phase: z.enum(["none", "ready", "downloading", "verifying", "failed"]),
  size: ByteCount,
  downloaded: ByteCount,
  /** Too little room on the disk. */
  error: z.literal("space").optional(),
});
export type PhoneCallSetupPart = z.infer<typeof PhoneCallSetupPartSchema>;

export const PhoneCallSetupStatusSchema = z.strictObject({
  dictation: PhoneCallSetupPartSchema,
  voice: PhoneCallSetupPartSchema,
});
export type PhoneCallSetupStatus = z.infer<typeof PhoneCallSetupStatusSchema>;

const SetupAction = z.strictObject({ setup_id: Uuid, chat_id: ChatId, locale: VoiceLocaleSchema });

export const PhoneCallSetupActionSchema = z.discriminatedUnion("action", [
  SetupAction.extend({ action: z.literal("status") }),
  /** Stops the downloads that this setup started. */
  SetupAction.extend({ action: z.literal("cancel") }),
  /** Downloads no more than the sizes that the person agreed to. */
  SetupAction.extend({
    action: z.literal("download"),
    dictation_bytes: ByteCount,
    voice_bytes: ByteCount,
  }),
]);
export type PhoneCallSetupAction = z.infer<typeof PhoneCallSetupActionSchema>;

export const PhoneCallSetupRequestSchema = z.strictObject({
  type: z.literal("phone_call_setup"),
  request_id: Uuid,
  request: PhoneCallSetupActionSchema,
});

export const PhoneCallSetupReplySchema = z.discriminatedUnion("ok", [
  z.strictObject({ ok: z.literal(true), status: PhoneCallSetupStatusSchema }),
  z.strictObject({ ok: z.literal(false), error: z.enum(["offline", "forbidden", "failed"]) }),
]);
export type PhoneCallSetupReply = z.infer<typeof PhoneCallSetupReplySchema>;

/** The reply as the Runtime hands it back to the phone. */
export const PhoneCallSetupResultSchema = z.strictObject({
  type: z.literal("phone_call_setup_result"),
  request_id: Uuid,
  reply: PhoneCallSetupReplySchema,
});

// Readiness: whether this computer could take a call now.

export const PhoneCallReadinessSchema = z.object({
  desktop_running: z.boolean(),
  dictation_ready: z.boolean(),
  voice_ready: z.boolean(),
});
export type PhoneCallReadiness = z.infer<typeof PhoneCallReadinessSchema>;

const readinessType = z.literal("phone_call_readiness");

/** The readiness as others send it. */
export const PhoneCallReadinessMessageSchema = z.object({
  type: readinessType,
  phone_call: PhoneCallReadinessSchema,
});
/** The readiness as the desktop writes it. */
export const PhoneCallReadinessLineSchema = z.strictObject({
  type: readinessType,
  phone_call: PhoneCallReadinessSchema.strict(),
});
export type PhoneCallReadinessLine = z.infer<typeof PhoneCallReadinessLineSchema>;

export const PhoneCallWatchSchema = z.strictObject({ type: z.literal("phone_call_watch") });

// Opening: the call's TURN server and its end.

const TURN_URL =
  /^(?:turn:([^:]+):(?:80|443|3478|5349)\?transport=(?:udp|tcp)|turns:([^:]+):(?:80|443|3478|5349)\?transport=tcp)$/;

export const TurnUrlSchema = z.string().refine((url) => {
  const match = TURN_URL.exec(url);
  return match !== null && (match[1] ?? match[2]) === ENDPOINTS.turnHost;
});

export const IceServerSchema = z.strictObject({
  urls: z.array(TurnUrlSchema).min(1).max(8),
  username: z.string().min(1).max(256),
  credential: z.string().min(1).max(256),
});
export type IceServer = z.infer<typeof IceServerSchema>;

/** Sound travels over the relay's TURN server only, so neither side learns the other's address. */
export const IceServersSchema = z.strictObject({
  ice_servers: z.array(IceServerSchema).length(1),
  ice_transport_policy: z.literal("relay"),
  credential_expires_at: Time,
});
export type IceServers = z.infer<typeof IceServersSchema>;

export const PhoneCallOpenSchema = IceServersSchema.extend({
  type: z.literal("phone_call_open"),
  call_id: Uuid,
  chat_id: ChatId,
  mode: PhoneCallModeSchema,
  reply_locale: VoiceLocaleSchema.optional(),
  /** When the call ends. */
  expires_at: Time,
});

/** Proves on the desktop's socket that the Runtime is the one that the desktop started. */
const { secret } = PrivateEndpointAddressSchema.shape;

/** The first line of a connection to the desktop's socket. */
export const PhoneCallFirstLineSchema = z.discriminatedUnion("type", [
  PhoneCallSetupRequestSchema.extend({ secret }),
  PhoneCallWatchSchema.extend({ secret }),
  PhoneCallOpenSchema.extend({ secret }),
]);
export type PhoneCallFirstLine = z.infer<typeof PhoneCallFirstLineSchema>;

// Signalling: how the two sides agree on the sound connection.

const RELAY_CANDIDATE = /^candidate:\S+ [12] \S+ \d+ \S+ \d+ typ relay(?: |$)/i;

/** Whether a line names a way through a TURN server. */
export const isRelayCandidate = (line: string): boolean => !/[\r\n]/.test(line) && RELAY_CANDIDATE.test(line);

/** A session description with nothing but sound and relayed ways. */
function isRelayedSound(description: string): boolean {
  if (!/^v=0\r?\n/.test(description)) return false;
  return description
    .split(/\r?\n/)
    .every(
      (line) =>
        (!line.startsWith("m=") || line.startsWith("m=audio ")) &&
        (!line.startsWith("a=candidate:") || isRelayCandidate(line.slice(2))),
    );
}

export const PhoneCallSdpSchema = textWithin(16384).refine(isRelayedSound);

export const PhoneCallIceSchema = z.strictObject({
  type: z.literal("ice"),
  /** Empty after the last one. */
  candidate: textWithin(2048).refine((line) => line === "" || isRelayCandidate(line)),
  sdp_mid: textWithin(128).nullable(),
  sdp_mline_index: z.int().min(0).max(65535).nullable(),
  username_fragment: textWithin(256).optional(),
});

/** What the phone's side sends; "finish" ends a dictation with its text. */
export const PhoneCallSignalSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("offer"), sdp: PhoneCallSdpSchema }),
  PhoneCallIceSchema,
  z.strictObject({ type: z.literal("end") }),
  z.strictObject({ type: z.literal("finish") }),
]);
export type PhoneCallSignal = z.infer<typeof PhoneCallSignalSchema>;

/** What the desktop answers. A reason that this build does not know reads as none. */
export const PhoneCallAnswerSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("answer"), sdp: PhoneCallSdpSchema }),
  PhoneCallIceSchema,
  z.strictObject({
    type: z.literal("end"),
    reason: z.enum(["speech_not_ready", "voice_not_ready", "busy"]).optional().catch(undefined),
  }),
]);

/** What the desktop tells during a call. */
export const PhoneCallStateSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("state"), state: z.enum(["listening", "thinking", "speaking"]) }),
  z.strictObject({ type: z.literal("transcript"), text: textWithin(4096) }),
]);
export type PhoneCallState = z.infer<typeof PhoneCallStateSchema>;

export const PhoneCallDesktopMessageSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("ready") }),
  ...PhoneCallAnswerSchema.options,
  ...PhoneCallStateSchema.options,
]);

/** Every line that the desktop writes during a call. */
export const PhoneCallSocketReplySchema = z.discriminatedUnion("type", [
  ...PhoneCallDesktopMessageSchema.options,
  z.strictObject({ type: z.literal("ack") }),
]);
export type PhoneCallSocketReply = z.infer<typeof PhoneCallSocketReplySchema>;

// Between the phone and the Runtime, over the relay.

export const PhoneCallRequestSchema = z.discriminatedUnion("type", [
  z.strictObject({
    type: z.literal("start"),
    ...RuntimeAddress,
    chat_id: ChatId,
    mode: PhoneCallModeSchema,
    reply_locale: VoiceLocaleSchema.optional(),
  }),
  z.strictObject({ type: z.literal("signal"), call_id: Uuid, signal: PhoneCallSignalSchema }),
  z.strictObject({ type: z.literal("setup"), ...RuntimeAddress, request: PhoneCallSetupActionSchema }),
]);
export type PhoneCallRequest = z.infer<typeof PhoneCallRequestSchema>;

export const PhoneCallStartedSchema = IceServersSchema.extend({
  type: z.literal("started"),
  call_id: Uuid,
  expires_at: Time,
});
export type PhoneCallStarted = z.infer<typeof PhoneCallStartedSchema>;

export const PhoneCallPhoneMessageSchema = z.discriminatedUnion("type", [
  PhoneCallStartedSchema,
  ...PhoneCallAnswerSchema.options,
  ...PhoneCallStateSchema.options,
  z.strictObject({ type: z.literal("keepalive") }),
]);
export type PhoneCallPhoneMessage = z.infer<typeof PhoneCallPhoneMessageSchema>;
