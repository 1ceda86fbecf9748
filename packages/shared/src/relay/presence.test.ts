/*
 * Checks how strictly the relay's presence schemas read what they are given: which undeclared
 * fields are refused, dropped or kept, which Runtime names pass, and which parts of a presence may
 * be missing. The sample objects are shared between the tests, which spread them into new ones and
 * leave them unchanged.
 */
import { expect, it } from "vitest";
import { fieldFates } from "../values/field-fates";
import {
  RelayLoginReplySchema,
  RelayPresenceSchema,
  RelayReplaceAnswerSchema,
  RelayReplacementSchema,
  RelayStatusReplySchema,
  RelayVerificationSchema,
  RuntimePresenceSchema,
} from "./presence";

const runtime = { runtime_id: "r", last_seen_at: "2026-03-01T10:00:00Z", runtime_name: "Zoë 2" };
const phone_call = { desktop_running: true, dictation_ready: true, voice_ready: true };
const presence = { relay: true, runtime: { ...runtime, phone_call }, runtime_online: true };

// Each key of the expected fates is the path of an object in the sample, "" being the outermost. A
// strict reply thus refuses an extra field of its own, while the plain object in `kept` only drops
// one.
it.each([
  ["status", RelayStatusReplySchema, { ok: false }, { "": "refused" }],
  [
    "sign-in",
    RelayLoginReplySchema,
    { ok: true, state: "logged_out", kept: runtime },
    { "": "refused", kept: "dropped" },
  ],
  ["code", RelayVerificationSchema, { userCode: "AB" }, { "": "refused" }],
  [
    "replacement",
    RelayReplacementSchema,
    { type: "replacement", runtime },
    { "": "dropped", runtime: "dropped" },
  ],
  ["answer", RelayReplaceAnswerSchema, { replace: true }, { "": "refused" }],
  [
    "presence",
    RelayPresenceSchema,
    presence,
    { "": "kept", runtime: "dropped", "runtime.phone_call": "dropped" },
  ],
])("knows what becomes of an undeclared field: %s", (_name, schema, sample, fates) => {
  expect(fieldFates(schema, sample)).toEqual(fates);
});

it.each([
  ["Zoë's Mac", false],
  ["Büro-PC 2.0_b", true],
  ["a/b", false],
  ["a@b", false],
  ["a".repeat(255), true],
  ["a".repeat(256), false],
  ["", false],
])("lets a Runtime be called %s: %s", (runtime_name, accepted) => {
  expect(RuntimePresenceSchema.safeParse({ runtime_id: "r", runtime_name }).success).toBe(accepted);
});

it("drops a readiness that it cannot read, and needs to know when the Runtime was seen", () => {
  const { voice_ready: _, ...partial } = phone_call;
  const read = RelayPresenceSchema.parse({ ...presence, runtime: { ...runtime, phone_call: partial } });
  // `toEqual` treats a key that holds undefined as absent, so the caught `phone_call` may be
  // either.
  expect(read.runtime).toEqual(runtime);
  expect(RelayPresenceSchema.safeParse({ ...presence, runtime: { runtime_id: "r" } }).success).toBe(false);
});
