import { expect, it } from "vitest";
import { isContentField, isStructuredChatContext } from "./content-fields";
import { createDiagnosticPrivacy, sentryPrivacy } from "./diagnostic-privacy";

const { scrubDiagnosticText, scrubDiagnosticValue, scrubDiagnosticData } = createDiagnosticPrivacy({
  home: () => "C:\\Users\\ana",
  environment: () => ({ BOX_KEY: 'x7"f9-22ab', LANG: "en" }),
  rememberedText: (text) => text.replace("opened", "‹secret of Ana›"),
});

it.each<[text: string, scrubbed: string]>([
  ["opened C:/Users/Ana/x for ana@example.org", "‹secret› ~/x for ‹email›"],
  ['ran x7"f9-22ab and "x7\\"f9-22ab"', 'ran ‹secret› and "‹secret›"'],
  [
    "GET HTTPS://ana:x@example.org/C:/Users/ana/a%20b?q=cats&q=x#top",
    "GET https://example.org/~/a%20b?q=%E2%80%B9secret%E2%80%BA&q=%E2%80%B9secret%E2%80%BA",
  ],
  ["at http://[ or http://x/%", "at [url] or [url]"],
  ["Cookie: a=b; c=d\nnext", "‹secret›\nnext"],
  ["sent password=abc, TOKEN: abc", "sent ‹secret›, TOKEN=‹secret›"],
  ['{"token":{"a":[1,"]"]},"b":1}', '{"token":"‹secret›","b":1}'],
  [String.raw`"{\"x_token\":\"a\\\"b\",\"b\":1}"`, String.raw`"{\"x_token\":\"‹secret›\",\"b\":1}"`],
  ['{"first_reply_token":812,"session_token":812}', '{"first_reply_token":812,"session_token":"‹secret›"}'],
])("scrubs %s", (text, scrubbed) => {
  expect(scrubDiagnosticText(text)).toBe(scrubbed);
});

it("keeps of a record what is neither secret nor content", () => {
  const failure = Object.assign(new Error("for ana@example.org", { cause: "password=abc" }), { code: 5 });
  failure.stack = "stack";
  const circular: Record<string, unknown> = { chat: true, prompt: "Dear Ana" };
  circular.self = circular;
  const data = {
    api_key: "x",
    userToken: "x",
    messages: ["x"],
    tokens: 5,
    first_reply_token: 812,
    ratio: Number.NaN,
    BOX_KEY: "anything",
    search: { q: "cats" },
    query_string: 5,
    env: { LLM_PROVIDER: "x", SOME_KEY: "y" },
    environ: {},
    headers: [
      ["Authorization", "x"],
      ["Accept", "x", undefined],
    ],
    failure,
    circular,
  };
  expect(scrubDiagnosticData(data)).toStrictEqual({
    tokens: 5,
    first_reply_token: 812,
    BOX_KEY: "‹secret›",
    search: { q: "‹secret›" },
    env: { LLM_PROVIDER: "x", SOME_KEY: "‹secret›" },
    headers: [
      ["Authorization", "‹secret›"],
      ["Accept", "x"],
    ],
    failure: { code: 5, name: "Error", message: "for ‹email›", stack: "stack", cause: "‹secret›" },
    circular: { chat: true, self: "[circular]" },
  });
  expect(scrubDiagnosticData([data])).toBeUndefined();
});

it("ends eight levels down", () => {
  const nested = (levels: number): unknown => (levels === 0 ? "x" : { a: nested(levels - 1) });
  expect(JSON.stringify(scrubDiagnosticValue(nested(9)))).toContain('"x"');
  expect(JSON.stringify(scrubDiagnosticValue(nested(10)))).toContain('{"a":"[truncated]"}');
});

it("keeps the plain path of a command that stopped, when asked to", () => {
  const data = { command: "RUNTIME=/opt/mivo/run" };
  expect(scrubDiagnosticData(data, true)).toEqual(data);
  expect(sentryPrivacy.scrubDiagnosticData(data)).toEqual({ command: "RUNTIME=‹secret›" });
});

it.each<[name: string, value: unknown, isContent: boolean, isContext: boolean]>([
  ["chat", "Dear Ana", true, false],
  ["chat", true, false, false],
  ["chat", { turns: 3 }, true, true],
  ["chat", { 0: "D", 1: "e" }, true, false],
  ["chat", { type: "Buffer", data: [] }, true, false],
  ["stdout", 5, true, false],
  ["settings", {}, false, false],
])("tells the content in %s: %j", (name, value, isContent, isContext) => {
  expect([isContentField(name, value), isStructuredChatContext(name, value)]).toEqual([isContent, isContext]);
});
