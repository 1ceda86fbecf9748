/*
 * Pins down what the engine schemas and the sign-in helpers accept, mostly as tables of a value
 * and its verdict. Pasted Antigravity replies go through two doors, the helper itself and the
 * schema for login codes, which have to agree on every row. The rest covers requests, install
 * progress, the texts by which a signed-out app is recognised, and links to the documentation.
 */
import { describe, expect, it } from "vitest";
import { fieldFates } from "../values/field-fates";
import { ANTIGRAVITY_SIGN_IN_CALLBACK, antigravitySignInReply } from "./antigravity-sign-in";
import {
  CursorLoginUrlSchema,
  ENGINE_AUTH_FAILURE_REPLY,
  ENGINE_AUTH_FAILURE_TEXT,
  EngineLaunchSchema,
  EngineLoginCodeSchema,
  EngineLoginControlSchema,
  EngineLoginEventSchema,
  EngineRequestSchema,
  EngineResultSchema,
  InstallStepEventSchema,
  ModelPicksSchema,
} from "./contract";
import { engineDocsUrl } from "./docs";

const operation_id = "6f1c2a52-0d4b-4f0e-9a51-3f0d5b7c9e10";

// Only the launch is expected to drop an unknown field and go on; the other samples are refused
// because of it.
it.each([
  ["launch", EngineLaunchSchema, { command_path: "/bin/claude" }, "dropped"],
  ["request", EngineRequestSchema, { id: "codex", command_path: "/bin/codex", operation_id }, "refused"],
  ["code", EngineLoginCodeSchema, { code: "a#b" }, "refused"],
  ["control", EngineLoginControlSchema, { action: "cancel", operation_id }, "refused"],
  ["output", EngineLoginEventSchema, { id: "cursor", output: "" }, "refused"],
  ["step", InstallStepEventSchema, { id: "cursor", step: "script" }, "refused"],
  ["result", EngineResultSchema, { ok: true, code: null }, "refused"],
  ["failure", EngineResultSchema, { ok: false, error: "failed" }, "refused"],
  ["model picks", ModelPicksSchema, { harness: "codex", disabled_models: [] }, "refused"],
])("knows what becomes of an undeclared field: %s", (_name, schema, sample, fate) => {
  expect(fieldFates(schema, sample)).toEqual({ "": fate });
});

it("reads a bare id as a request, and arguments only with a command", () => {
  // toStrictEqual also fails on keys that hold undefined, so the bare id must not bring an empty
  // command_path along.
  expect(EngineRequestSchema.parse("claude")).toStrictEqual({ id: "claude" });
  expect(EngineRequestSchema.safeParse({ id: "claude", command_args: ["-v"] }).success).toBe(false);
  expect(EngineRequestSchema.safeParse({ id: "claude", command_path: "bin/claude" }).success).toBe(false);
  // A Windows path with a drive has to pass on whatever system the test runs, while the relative
  // path above is refused.
  expect(EngineRequestSchema.safeParse({ id: "claude", command_path: "C:\\claude.exe" }).success).toBe(true);
});

// Index and count come together or not at all, and the index may reach the count but not pass it:
// 1 of 1 is taken, 3 of 2 is not. A percentage alone is refused; null is fine beside the pair.
it.each([
  [{}, true],
  [{ index: 1, count: 2 }, true],
  [{ index: 1, count: 1, percent: null }, true],
  [{ index: 2 }, false],
  [{ count: 2 }, false],
  [{ index: 3, count: 2 }, false],
  [{ percent: 5 }, false],
])("takes the install progress %j: %s", (progress, accepted) => {
  expect(InstallStepEventSchema.safeParse({ id: "vibe", step: "zip", ...progress }).success).toBe(accepted);
});

describe("a pasted sign-in code", () => {
  // Exactly one "#" with something on both sides: "ab#" lacks the second part, and "a#b#c" has one
  // too many.
  it.each([
    ["a#b", true],
    ["ab#", false],
    ["a#b#c", false],
    ["a #b", false],
  ])("of Claude may be %s: %s", (code, accepted) => {
    expect(EngineLoginCodeSchema.safeParse({ code }).success).toBe(accepted);
  });

  // The code holds an encoded slash, and the address has to come back as it was pasted, not
  // decoded.
  const address = `${ANTIGRAVITY_SIGN_IN_CALLBACK}?state=s&code=4%2F0Ab`;
  // The limit counts UTF-8 bytes: 2049 times "é" is 4098 bytes, over 4096 although it has fewer
  // characters. "code:abc" parses as a URL and so is held to the rules for addresses. The text
  // that starts with "//" does not parse without a base, which is why the helper looks for those
  // slashes separately.
  it.each([
    ["a bare code", "4/0AbCd", true],
    ["the return address", address, true],
    ["the longest code", "a".repeat(4096), true],
    ["a longer one", "a".repeat(4097), false],
    ["one longer in bytes", "é".repeat(2049), false],
    ["blanks alone", "  ", false],
    ["a tab inside", "4/0\tAb", false],
    ["a control character", "4/0\u0001Ab", false],
    ["another address", "https://example.org/oauth-callback?state=s&code=c", false],
    ["an address of no known kind", "code:abc", false],
    ["an address without a scheme", "//example.org/?state=s&code=c", false],
    ["a longer path", address.replace("callback", "callback-2"), false],
    ["two codes", `${address}&code=d`, false],
    ["an empty state", address.replace("state=s", "state="), false],
    ["a fragment", `${address}#f`, false],
  ])("of Antigravity may be %s", (_name, text, accepted) => {
    // The added blanks must not count towards the limit: the code of 4096 letters still passes,
    // since trimming comes before measuring.
    expect(antigravitySignInReply(` ${text}\n`)).toBe(accepted ? text : null);
    const request = { id: "antigravity", operation_id, code: `${text} ` };
    // The schema hands on the trimmed code, and a refused request has no data at all.
    expect(EngineLoginCodeSchema.safeParse(request).data).toEqual(
      accepted ? { ...request, code: text } : undefined,
    );
  });

  // The state is compared only where the caller passes one, and only for an address; a bare code
  // carries no state and is returned before that check.
  it("answers only the sign-in that asked", () => {
    expect(antigravitySignInReply(address, "s")).toBe(address);
    expect(antigravitySignInReply(address, "other")).toBeNull();
  });
});

it("shows nothing of a Cursor sign-in but its address", () => {
  const address = "https://127.0.0.1/loginDeepControl?challenge=c";
  expect(CursorLoginUrlSchema.safeParse(address).success).toBe(true);
  expect(CursorLoginUrlSchema.safeParse(`${address} and more`).success).toBe(false);
  // The question mark alone is not enough; a query has to follow it.
  expect(CursorLoginUrlSchema.safeParse("https://127.0.0.1/loginDeepControl?").success).toBe(false);
});

// The pattern for replies is the narrower one: "invalid api key" in the middle of a sentence
// counts as an error, but not as the app's own reply. Each row that is a reply here is an error as
// well, and letter case makes no difference.
it.each([
  ["INVALID API KEY · Please run /login", true, true],
  ["The server said: invalid api key", false, true],
  ["OAuth token has expired", true, true],
  ["claude is not logged in", false, true],
  ["authentication_error", false, true],
  ["I fixed the login form", false, false],
])("sees in %j a reply of a signed-out app: %s, or an error about it: %s", (text, reply, error) => {
  expect(ENGINE_AUTH_FAILURE_REPLY.test(text)).toBe(reply);
  expect(ENGINE_AUTH_FAILURE_TEXT.test(text)).toBe(error);
});

it("links to the documentation in the person's language", () => {
  expect(engineDocsUrl("opencode", "en")).toBe("https://127.0.0.1/ai-engines#opencode");
  // The language becomes a path segment in lower case, "pt-BR" giving "pt-br", while English has
  // no segment.
  expect(engineDocsUrl("opencode", "pt-BR")).toBe("https://127.0.0.1/pt-br/ai-engines#opencode");
});
