import { describe, expect, it } from "vitest";
import type { z } from "zod";
import { fieldFates } from "../values/field-fates";
import {
  IceServersSchema,
  isRelayCandidate,
  PhoneCallAnswerSchema,
  PhoneCallFirstLineSchema,
  PhoneCallReadinessLineSchema,
  PhoneCallReadinessMessageSchema,
  PhoneCallRequestSchema,
  PhoneCallSdpSchema,
  PhoneCallSetupPartSchema,
  PhoneCallSignalSchema,
  PhoneCallSocketReplySchema,
  PhoneCallStartedSchema,
  TurnUrlSchema,
} from "./protocol";

const uuid = "6f1c2a52-0d4b-4f0e-9a51-3f0d5b7c9e10";
const chat_id = "ses_0192f3a1-7c4e-7abc-8def-0123456789ab";
const secret = "0f".repeat(32);
const relay = "candidate:1 1 udp 41885695 203.0.113.5 50000 typ relay raddr 0.0.0.0 rport 0";
const host = relay.replace("typ relay", "typ host");
const ice = { type: "ice", candidate: relay, sdp_mid: "0", sdp_mline_index: 0 };
const server = { urls: ["turn:127.0.0.1:3478?transport=udp"], username: "u", credential: "c" };
const servers = { ice_servers: [server], ice_transport_policy: "relay", credential_expires_at: 9 };
const readiness = { desktop_running: true, dictation_ready: true, voice_ready: false };
const sound = (...lines: string[]) => ["v=0", "m=audio 9 UDP/TLS/RTP/SAVPF 111", ...lines, ""].join("\r\n");
const accepts = (schema: z.ZodType, value: unknown) => schema.safeParse(value).success;

it.each([
  [
    "set-up",
    PhoneCallFirstLineSchema,
    {
      type: "phone_call_setup",
      request_id: uuid,
      request: { action: "status", setup_id: uuid, chat_id, locale: "en" },
      secret,
    },
    "refused",
  ],
  [
    "opening",
    PhoneCallFirstLineSchema,
    {
      ...servers,
      type: "phone_call_open",
      call_id: uuid,
      chat_id,
      mode: "dictation",
      expires_at: 9,
      secret,
    },
    "refused",
  ],
  ["signal", PhoneCallSignalSchema, ice, "refused"],
  ["state", PhoneCallSocketReplySchema, { type: "state", state: "thinking" }, "refused"],
  ["request", PhoneCallRequestSchema, { type: "signal", call_id: uuid, signal: { type: "end" } }, "refused"],
  ["start", PhoneCallStartedSchema, { ...servers, type: "started", call_id: uuid, expires_at: 9 }, "refused"],
  [
    "readiness as written",
    PhoneCallReadinessLineSchema,
    { type: "phone_call_readiness", phone_call: readiness },
    "refused",
  ],
  [
    "readiness as read",
    PhoneCallReadinessMessageSchema,
    { type: "phone_call_readiness", phone_call: readiness },
    "dropped",
  ],
])("knows what becomes of an undeclared field: %s", (_name, schema, sample, fate) => {
  expect(new Set(Object.values(fieldFates(schema, sample)))).toEqual(new Set([fate]));
});

it("asks the Runtime for the desktop's secret", () => {
  expect(accepts(PhoneCallFirstLineSchema, { type: "phone_call_watch", secret })).toBe(true);
  expect(accepts(PhoneCallFirstLineSchema, { type: "phone_call_watch" })).toBe(false);
  expect(accepts(PhoneCallFirstLineSchema, { type: "phone_call_watch", secret: secret.toUpperCase() })).toBe(
    false,
  );
});

describe("sound goes through a TURN server only", () => {
  it.each([
    ["turn:127.0.0.1:80?transport=tcp", true],
    ["turns:127.0.0.1:5349?transport=tcp", true],
    ["turns:127.0.0.1:443?transport=udp", false],
    ["turn:127.0.0.1:8080?transport=udp", false],
    ["turn:example.org:3478?transport=udp", false],
    ["stun:127.0.0.1:3478?transport=udp", false],
    ["turn:127.0.0.1:3478", false],
  ])("at %s: %s", (url, accepted) => {
    expect(accepts(TurnUrlSchema, url)).toBe(accepted);
  });

  it("at one server, by that way alone", () => {
    expect(accepts(IceServersSchema, servers)).toBe(true);
    expect(accepts(IceServersSchema, { ...servers, ice_servers: [server, server] })).toBe(false);
    expect(accepts(IceServersSchema, { ...servers, ice_transport_policy: "all" })).toBe(false);
  });

  it.each([
    ["relayed sound", sound(`a=${relay}`), true],
    ["a direct way", sound(`a=${host}`), false],
    ["a picture", sound("m=video 9 UDP/TLS/RTP/SAVPF 96"), false],
    ["another version", sound().replace("v=0", "v=1"), false],
    ["line feeds alone", sound(`a=${relay}`).replaceAll("\r", ""), true],
    ["a direct way after a bare line feed", sound(`a=x\na=${host}`), false],
    ["too much", sound(`a=${"x".repeat(16384)}`), false],
  ])("in a description with %s", (_name, sdp, accepted) => {
    expect(accepts(PhoneCallSdpSchema, sdp)).toBe(accepted);
  });

  it("in a candidate, which may be the empty last one", () => {
    expect(isRelayCandidate(relay)).toBe(true);
    expect(isRelayCandidate(`${relay}\na=x`)).toBe(false);
    expect(accepts(PhoneCallSignalSchema, { ...ice, candidate: "" })).toBe(true);
    expect(accepts(PhoneCallSignalSchema, { ...ice, candidate: host })).toBe(false);
  });
});

it("reads an end for an unknown reason as a plain end, but only from the desktop", () => {
  expect(PhoneCallAnswerSchema.parse({ type: "end", reason: "busy" })).toEqual({
    type: "end",
    reason: "busy",
  });
  for (const reason of ["tired", null, 5]) {
    expect(PhoneCallAnswerSchema.parse({ type: "end", reason })).toEqual({ type: "end" });
  }
  expect(PhoneCallAnswerSchema.parse({ type: "end" })).toEqual({ type: "end" });
  expect(accepts(PhoneCallSignalSchema, { type: "end", reason: "busy" })).toBe(false);
});

it("carries no download failure but a full disk", () => {
  const part = { phase: "failed", size: 1, downloaded: 0 };
  expect(accepts(PhoneCallSetupPartSchema, { ...part, error: "space" })).toBe(true);
  expect(accepts(PhoneCallSetupPartSchema, { ...part, error: "network" })).toBe(false);
});
