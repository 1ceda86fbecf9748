/*
 * Describes failed dictation through closed sets of names, so a report has no room for free text
 * such as an error message. Failures on the computer are told apart by their reason, those of a
 * phone call by their stage. The native failure is a schema of its own because it is used twice:
 * as one member of the wider union, and alone in the engine's reply.
 */
import { z } from "zod";

// Why dictation failed. All objects here are strict.

/** The error classes of the native transcription module. */
export const DictationNativeErrorClass = z.enum([
  "Aborted",
  "AbiError",
  "BackendError",
  "Busy",
  "Error",
  "InputTooLong",
  "InputTooShort",
  "InvalidArgument",
  "ModelFileNotFound",
  "ModelLoadError",
  "NotImplementedByModel",
  "OutOfMemory",
  "OutputRepetition",
  "OutputTruncated",
  "TranscribeError",
  "UnsupportedRequest",
  "UnsupportedRole",
  "VersionMismatch",
  "ZodError",
  "other",
]);
export type DictationNativeErrorClass = z.infer<typeof DictationNativeErrorClass>;

/**
 * The class is required, and a name outside the list is refused, not turned into "other"; whoever
 * builds the failure has to do that mapping first.
 */
export const NativeDictationFailureSchema = z.strictObject({
  reason: z.literal("native_failure"),
  native_class: DictationNativeErrorClass,
});
export type NativeDictationFailure = z.infer<typeof NativeDictationFailureSchema>;

/**
 * The reason picks the member, so it may stand in one member only. Being strict, the second member
 * refuses a native_class beside a reason such as "stale_session".
 */
export const DictationFailureSchema = z.discriminatedUnion("reason", [
  NativeDictationFailureSchema,
  z.strictObject({
    reason: z.enum([
      "invalid_utility_reply",
      "missing_stream",
      "model_verification",
      "sequence_mismatch",
      "stale_session",
      "utility_exit",
      "utility_transport",
      "utility_unavailable",
    ]),
  }),
]);
export type DictationFailure = z.infer<typeof DictationFailureSchema>;

/** The step in which a native failure happened. */
export const DictationNativeStage = z.enum(["load", "stream", "feed", "finish", "discard"]);
/**
 * The same five words as the actions of EngineRequestSchema; a new action there needs its word
 * here before a failure can name it.
 */
export type DictationNativeStage = z.infer<typeof DictationNativeStage>;

/** Errors of the phone's microphone and call connection. */
const PHONE_SPEECH_ERROR_NAMES = [
  "AbortError",
  "InvalidAccessError",
  "InvalidStateError",
  "NetworkError",
  "NotAllowedError",
  "NotFoundError",
  "NotReadableError",
  "NotSupportedError",
  "OperationError",
  "OverconstrainedError",
  "SecurityError",
  "TypeError",
  "error",
] as const;
/**
 * The list also goes into the "webrtc" stage below, so a name added to it counts for both stages.
 */
export const PhoneSpeechErrorNameSchema = z.enum(PHONE_SPEECH_ERROR_NAMES);

/** Dictation that failed during a phone call, as reports carry it. */
export const PhoneDictationFailureSchema = z.strictObject({
  category: z.literal("dictation"),
  data: z.discriminatedUnion("stage", [
    z.strictObject({ stage: z.literal("mic_open"), reason: PhoneSpeechErrorNameSchema }),
    z.strictObject({
      stage: z.literal("webrtc"),
      reason: z.enum([...PHONE_SPEECH_ERROR_NAMES, "disconnected"]),
    }),
    z.strictObject({ stage: z.literal("remote_end"), reason: z.enum(["disconnected", "ended"]) }),
  ]),
});
export type PhoneDictationFailure = z.infer<typeof PhoneDictationFailureSchema>;
