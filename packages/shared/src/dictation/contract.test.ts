/*
 * Checks the dictation schemas from two sides: that each sampled object refuses a field nobody
 * declared, and that values at the edge of a limit fall on the right side of it. The small
 * builders fill in a valid envelope, so in the sound cases only pcm can decide the outcome.
 */
import { expect, it } from "vitest";
import { fieldFates } from "../values/field-fates";
import { DictationSpeechCancellation } from "./cancellation";
import {
  DictationRequest,
  DictationSpeechReply,
  DictationSpeechRequest,
  DictationStatus,
  DictationVadRequest,
  VAD_FRAME_SAMPLES,
} from "./contract";
import { PhoneDictationFailureSchema } from "./failure";

const sessionId = "6f1c2a52-0d4b-4f0e-9a51-3f0d5b7c9e10";
const silence = (length: number) => Array.from({ length }, () => 0);
const feed = (pcm: unknown) => ({ action: "feed", sessionId, sequence: 0, pcm });
const frame = (pcm: unknown) => ({ action: "vad-frame", sessionId, sequence: 0, pcm });
const failure = { reason: "native_failure", native_class: "Busy" };

it.each([
  ["status", DictationStatus, { phase: "ready", size: 2, downloaded: 2 }],
  ["request", DictationRequest, { action: "status" }],
  ["recording", DictationSpeechRequest, feed([0])],
  ["voice activity", DictationVadRequest, { action: "vad-end", sessionId }],
  ["reply", DictationSpeechReply, { ok: false, error: "error", failure }],
  ["cancellation", DictationSpeechCancellation, { action: "cancel", sessionId }],
  [
    "phone failure",
    PhoneDictationFailureSchema,
    { category: "dictation", data: { stage: "remote_end", reason: "ended" } },
  ],
])("refuses an undeclared field everywhere: %s", (_name, schema, sample) => {
  // Comparing sets demands at least one fate and no other than "refused": a single place that
  // dropped or kept the extra field would add a second member, and a sample without any fate would
  // give an empty set.
  expect(new Set(Object.values(fieldFates(schema, sample)))).toEqual(new Set(["refused"]));
});

// The odd samples each need their own part of the check. NaN is a number, and it fails only
// because the comparison with 1 is negated. The holes of new Array(3) are read as undefined by the
// for...of loop, whereas every() would skip them and accept the array.
it.each([
  ["a second of sound", DictationSpeechRequest, feed(silence(16000)), true],
  ["more than a second", DictationSpeechRequest, feed(silence(16001)), false],
  ["no sound", DictationSpeechRequest, feed([]), false],
  ["a sample too loud", DictationSpeechRequest, feed([0, 1.5]), false],
  ["a sample that is no number", DictationSpeechRequest, feed([0, Number.NaN]), false],
  ["missing samples", DictationSpeechRequest, feed(new Array(3)), false],
  ["one frame", DictationVadRequest, frame(silence(VAD_FRAME_SAMPLES)), true],
  ["a short frame", DictationVadRequest, frame(silence(VAD_FRAME_SAMPLES - 1)), false],
  ["a long frame", DictationVadRequest, frame(silence(VAD_FRAME_SAMPLES + 1)), false],
  ["more on the disk than there is", DictationStatus, { phase: "ready", size: 1, downloaded: 2 }, false],
  ["a model of no size", DictationStatus, { phase: "none", size: 0, downloaded: 0 }, false],
  [
    "a connection that ended itself",
    PhoneDictationFailureSchema,
    { category: "dictation", data: { stage: "webrtc", reason: "ended" } },
    false,
  ],
])("knows whether to take %s", (_name, schema, value, accepted) => {
  expect(schema.safeParse(value).success).toBe(accepted);
});
