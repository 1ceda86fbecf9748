/*
 * Checks the correlation id and the two timing records with plain objects as callers and times
 * passed in, so no connection or clock is needed.
 */
import { createHash } from "node:crypto";
import { expect, it } from "vitest";
import { callTimingOf, correlationIdOf, wakeRecordReadOf } from "./call-diagnostics";

/**
 * In capitals on purpose of the hash: the id is hashed as written, and lower case would give
 * another digest.
 */
const SESSION = "6F1C2A52-0D4B-4F0E-9A51-3F0D5B7C9E10";

// The hashed text is JSON without spaces, cut to 32 hex digits. 2 ** 53 fails as it is no safe
// integer.
it("names a call as the Runtime's log does", async () => {
  const digest = (json: string) => createHash("sha256").update(json).digest("hex").slice(0, 32);
  expect(await correlationIdOf(SESSION, 7)).toBe(digest(`["${SESSION}",7]`));
  expect(await correlationIdOf(SESSION, SESSION)).toBe(digest(`["${SESSION}","${SESSION}"]`));
  for (const id of ["7", -1, 2 ** 53, null]) expect(await correlationIdOf(SESSION, id)).toBeUndefined();
  expect(await correlationIdOf("session", 7)).toBeUndefined();
});

// The strict comparison also demands that `correlation_id` be absent, not undefined.
it("times a call of which the caller knows nothing", async () => {
  expect(await callTimingOf({}, {}, -5, 100)).toStrictEqual({
    client_elapsed_ms: 0,
    server_breakdown: "unknown",
    timed_out_at_ms: 100,
    request_id: "unknown",
  });
});

// 9,000,000 - 3,000 is 8,997,000, cut to 3,600,000. The caller knows `args` by identity, so a copy
// would lose the id.
it("times a record read across a sleep, bounded to an hour", async () => {
  const args = {};
  const caller = { correlationId: async (of: object) => (of === args ? "0".repeat(32) : undefined) };
  expect(await wakeRecordReadOf(caller, args, 1_000, 3_000, null, 9_000_000)).toStrictEqual({
    correlation_id: "0".repeat(32),
    timed_out_at_ms: 3_000,
    client_elapsed_ms: 2_000,
    link_publication_ms: 3_600_000,
    link_publication: "unavailable",
  });
});
