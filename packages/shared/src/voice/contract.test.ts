import { expect, it } from "vitest";
import { fieldFates } from "../values/field-fates";
import {
  VoiceAudioFrameSchema,
  VoiceDownloadReplySchema,
  VoiceReplySchema,
  VoiceRequestSchema,
  VoiceStatusSchema,
} from "./contract";

const speak = {
  action: "speak",
  chat: "c",
  id: "1",
  text: "Hi",
  locale: "en",
  voice: "Heart",
  speed: "normal",
};
const status = {
  available: true,
  phase: "idle",
  installedBytes: 0,
  reclaimableBytes: null,
  installed: ["Heart"],
  downloaded: 0,
  size: 0,
};
const changed = { ok: false, error: "plan-changed", plan: { size: 1, first: true } };

it.each([
  ["request", VoiceRequestSchema, speak, "refused"],
  ["status", VoiceStatusSchema, status, "refused"],
  ["download", VoiceDownloadReplySchema, changed, "refused"],
  ["reply", VoiceReplySchema, { ok: true }, "dropped"],
])("knows what becomes of an undeclared field: %s", (_name, schema, sample, fate) => {
  expect(new Set(Object.values(fieldFates(schema, sample)))).toEqual(new Set([fate]));
});

it("takes speech as bytes only", () => {
  const frame = { type: "audio", id: "1", seq: 0 };
  expect(VoiceAudioFrameSchema.safeParse({ ...frame, pcm: new Uint8Array(2) }).success).toBe(true);
  expect(VoiceAudioFrameSchema.safeParse({ ...frame, pcm: [0, 0] }).success).toBe(false);
});
