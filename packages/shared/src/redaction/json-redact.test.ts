import { expect, it } from "vitest";
import { redactConfigEnv } from "./config-redact";
import { redactJsonText } from "./json-redact";
import { redactText } from "./report-redact";

const redact = (value: unknown) => JSON.parse(redactJsonText(value, (text) => redactText(text, "/home/ana")));

it.each<[what: string, value: unknown, redacted: unknown]>([
  [
    "a text by its field's name",
    { password: "plain", max_tokens: 5 },
    { password: "[redacted]", max_tokens: 5 },
  ],
  ["no selector", { TOKEN_PROVIDER: "vault" }, { TOKEN_PROVIDER: "vault" }],
  ["a whole record", { authorization: { user: "ana" } }, { authorization: "[redacted]" }],
  ["the text of a key", { "ana@example.org": { cwd: "/home/ana/x" } }, { "[email]": { cwd: "~/x" } }],
  [
    "the neighbour of a flag, and nothing else in the list",
    { args: ["-y", 'a "server"', "--api-key", "abcd1234", 'line\nbreak "x"'] },
    { args: ["-y", 'a "server"', "--api-key", "[redacted]", 'line\nbreak "x"'] },
  ],
  [
    "each record alike",
    [1, 2, 3].map((id) => ({ id, cwd: `/home/ana/${id}`, note: `said "no" ${id} times`, secret: "plain" })),
    [1, 2, 3].map((id) => ({ id, cwd: `~/${id}`, note: `said "no" ${id} times`, secret: "[redacted]" })),
  ],
  ["a scalar", null, null],
])("redacts %s", (_what, value, redacted) => {
  expect(redact(value)).toEqual(redacted);
});

it("keeps the structure of whatever a scrub makes of the text", () => {
  const value = { a: ["x", 5, { b: true }], c: 'a "text"\n' };
  const eager = redactJsonText(value, (text) => text.replace(/"a": .*true/s, "[redacted]"));
  expect(JSON.parse(eager)).toEqual({
    "[redacted]": ["[redacted]", "[redacted]", { "[redacted]": "[redacted]" }],
    c: 'a "text"\n',
  });
});

it("hides the variables of a configuration, in a text over several lines too", () => {
  const config = `
note = """
[env]
"""
name = "stays"
env = { A = 1, B_MODE = "x", "C" = 'a, b' } # stays
box.env.TOKEN = "a\\"b"
[servers."my box".env]
A = 12 # stays
LLM_PROVIDER = "openai"
KEY = """
one
[other]
two"""
EMPTY =
B = 'x'
[[env]]
A = "stays"
broken = """
[env]
A = "x"`;
  expect(redactConfigEnv(config)).toBe(`
note = """
[env]
"""
name = "stays"
env = { A = "[redacted]", B_MODE = "x", "C" = "[redacted]" } # stays
box.env.TOKEN = "[redacted]"
[servers."my box".env]
A = "[redacted]" # stays
LLM_PROVIDER = "openai"
KEY = "[redacted]"
EMPTY =
B = "[redacted]"
[[env]]
A = "stays"
broken = """
[env]
A = "[redacted]"`);
});
