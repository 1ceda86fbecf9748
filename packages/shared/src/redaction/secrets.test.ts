import { describe, expect, it } from "vitest";
import { rememberSentrySecret } from "./credential-policy";
import { sentryPrivacy } from "./diagnostic-privacy";
import { redactJsonText } from "./json-redact";
import { redactText } from "./report-redact";

const redact = (text: string) => redactText(text, "");

/** The ways out of the computer. */
const roads: readonly [string, (text: string) => string][] = [
  ["a log or an attachment", redact],
  ["a breadcrumb", sentryPrivacy.scrubDiagnosticText],
  ["a record", (text) => redactJsonText([text, { text }], redact)],
];

/** A text as it stands, in JSON alone and behind others, in JSON inside that, and indented inside a JSON string. */
const writtenForms = (text: string) => {
  const line = JSON.stringify({ msg: text });
  const last = JSON.stringify({ msg: `GET /p?a=b\n${text}` });
  return [text, line, last, JSON.stringify({ line }), JSON.stringify(JSON.stringify({ msg: text }, null, 2))];
};

const samples = String.raw`
npx server --api-key hunter2
npx server --token=-hunter2
server --password "a hunter2" --port 80
server --password=C:\hunter2
{"command":"npx","args":["-y","@x/server","--api-key","hunter2"]}
{"args":["--password=a hunter2 b","x"]}
args = ['--password', 'a hunter2']
"C:\Program Files\x.exe" "--api-key" "hunter2"
mcp-remote https://x.example/sse --header "X-Api-Key: hunter2"
curl -H "Authorization: Basic hunter2" https://x.example
{"env":{"DB_PASS":"hunter2","LANG":"en"}}
{"password":"a\"hunter2","name":"x"}
{"headers":[["Authorization","hunter2"]],"cookie":"sid=hunter2; theme=dark"}
{"api_keys":["a","hunter2"]}
{ token: 'hunter2', user: 'ana' }
Map(1) { 'token' => 'hunter2' }
time=12:00 level=info user=bob password=hunter2 attempt=2
GET /p?key=hunter2&page=2 200
GET https://x.example/p?access_token=hunter2&page=2
redis://:hunter2@localhost:6379/0
postgres://app:x@hunter2@db.example/x
export DB_URL="postgres://app:hunter2@db/x"
DATABASE_PASSWORD="a hunter2
//registry.example.org/:_authToken=hunter2
api_key = 8hunter2
password=9hunter2
password: hunter2
api_keys = ["a", "hunter2"]
Bearer hunter2.a-b
Authorization: Basic hunter2
Cookie: a=b; c=hunter2
sk-hunter2abc
`
  .trim()
  .split("\n");

const blocks = [
  "PATH=/usr/bin\nLLM_PROVIDER=\nDB_PASS=hunter2\nLANG=en",
  'NOTE="a\nhunter2"\nLANG=en',
  'password = """\na hunter2\n"""',
  "-----BEGIN RSA PRIVATE KEY-----\nhunter2\nabcd\n-----END RSA PRIVATE KEY-----",
  "-----BEGIN PRIVATE KEY-----\r\nhunter2\r\nab",
];

describe.each(roads)("on its way out in %s", (_road, scrub) => {
  it.each([...samples, ...blocks])("hides the secret of %s", (sample) => {
    for (const text of writtenForms(sample)) expect(scrub(text)).not.toContain("hunter2");
  });

  it("hides a remembered secret in every form, until it is forgotten", () => {
    const secret = 'my "own"\\näme';
    const texts = [`so ${secret} it is`, `https://x.example/${encodeURIComponent(secret)}/x`].flatMap(
      writtenForms,
    );
    const forget = rememberSentrySecret(secret);
    for (const text of texts) expect(scrub(text)).not.toMatch(/own|me/);
    forget();
    expect(scrub(secret)).toMatch(/own/);
  });
});

it("does not take markers apart for a secret that is a word of theirs", () => {
  const forget = rememberSentrySecret("secret");
  expect(redact("my secret: ‹secret› [redacted]")).toBe("my [redacted]: ‹secret› [redacted]");
  forget();
});
