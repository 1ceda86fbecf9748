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
docker login --key ahunter2 -u ana
server -p hunter2 --port 80
AccountName=mivo;AccountKey=ahunter2==;EndpointSuffix=x.example
{"registry":{"auth":"ahunter2"}}
posted to https://hooks.slack.example/services/T0/B0/hunter2 and failed
posted to https://x.example/api/webhooks/17/hunter2
`
  .trim()
  .split("\n");

const blocks = [
  "PATH=/usr/bin\nLLM_PROVIDER=\nDB_PASS=hunter2\nLANG=en",
  'NOTE="a\nhunter2"\nLANG=en',
  'password = """\na hunter2\n"""',
  "-----BEGIN RSA PRIVATE KEY-----\nhunter2\nabcd\n-----END RSA PRIVATE KEY-----",
  "-----BEGIN PRIVATE KEY-----\r\nhunter2\r\nab",
  "-----BEGIN PGP PRIVATE KEY BLOCK-----\nVersion: 2\n\nhunter2\nab",
];

/** Joined only here, so that no scanner takes them for real ones. */
const keys = [
  ["glpat", "-", "x7FqL_m9Rt4Vb8Nc3WdK"],
  ["hf", "_", "xFqLmRtVbNcWdKpHsJgZyTuEaQiXoBnMlS"],
  ["GOCSPX", "-", "x7Fq2Lm9Rt4Vb-Nc3Wd6Kp1Hs5Jg"],
  ["ya29", ".", "x7Fq2Lm9Rt4Vb8Nc3Wd6Kp1Hs5Jg0Zy"],
  ["SG", ".", "x7Fq2Lm9Rt4Vb8Nc3Wd6Kp", ".", "1Hs5Jg0Zyx7Fq2Lm9Rt4Vb8Nc3Wd6Kp1Hs5Jg0Zyx7"],
  ["shpat", "_", "3f9a7c1b2d4e5f60a1b23f9a7c1b2d4e"],
  ["pypi", "-", "AgEIcHlwaS5vcmcx7Fq2Lm9Rt4Vb8Nc3Wd6Kp1"],
  ["dop_v1", "_", "3f9a7c1b2d4e5f60a1b23f9a7c1b2d4e3f9a7c1b2d4e5f60a1b23f9a7c1b2d4e"],
  ["123456789", ":", "AAx7Fq2Lm9Rt4Vb8Nc3Wd6Kp1Hs5Jg0Zyx7F"],
  ["mvh", "_", "x7Fq2Lm9Rt4Vb8Nc3Wd6Kp1Hs5Jg0Zyx7Fq2Lm9Rt4V"],
  ["glrt", "-", "xqFLmRtVbNcWdKpHsJgZ"],
  ["HRKU", "-", "3f9a7c1b-2d4e-5f60-a1b2-3f9a7c1b2d4e"],
  ["EAA", "Mx7Fq2Lm9Rt4Vb8Nc3Wd6Kp1Hs5Jg0Zy"],
];

describe.each(roads)("on its way out in %s", (_road, scrub) => {
  it.each([...samples, ...blocks])("hides the secret of %s", (sample) => {
    for (const text of writtenForms(sample)) expect(scrub(text)).not.toContain("hunter2");
  });

  it.each(keys)("hides a key that begins with %s", (...parts) => {
    const key = parts.join("");
    for (const text of writtenForms(`refused\n${key} as a key, not /keys/${key}.txt`))
      expect(scrub(text)).not.toContain(parts.at(-1)?.slice(-8));
  });

  it.each([
    "at /srv/app/continue-3f9a7c1b2d4e5f60a1b2.js:123:45 in getUserById2FromStore",
    "commit 2d49871ab34cd56ef78900112233445566778899 of mivo 1.4.0-nightly-20260102-3f9a7c1b",
    "sha256:9f86d081884c7d659a2feaa0c55ad015 sha512-Q2hpbGRyZW4gYW5kIG90aGVyIGFuaW1hbHMx7Fq2Lm9R==",
    "ses_0197a1b2-c3d4-7e5f-8a9b-0c1d2e3f4a5b called toolu_01A09q90qw90lq917835lq9x",
    "sendKey: 0197a1b2-c3d4-7e5f-8a9b-0c1d2e3f4a5b, key: F12, auth: oauth2",
    "claude-sonnet-4-5-20250929 on aarch64-apple-darwin22.4.0",
    "tsc -p ./tsconfig.v2.json && ssh -p 2222 box --key ./server1.pem",
  ])("leaves %s as it is", (text) => {
    expect(scrub(text)).toContain(text);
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
