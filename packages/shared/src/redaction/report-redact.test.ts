import { describe, expect, it } from "vitest";
import { rememberHome } from "./personal-text";
import { redactText } from "./report-redact";

const home = "C:\\Users\\Ana Lima";
const redact = (text: string) => redactText(text, home, "ana@example.org");

it.each<[text: string, redacted: string]>([
  ["max_tokens = 100 # enough", "max_tokens = 100 # enough"],
  ["api_key = 8f3a9c1b # mine", 'api_key = "[redacted]" # mine'],
  ["password = a long one # mine", 'password = "[redacted]" # mine'],
  ["token: sk-abcdefgh password=hunter2", "token: [redacted] password=[redacted]"],
  ["password: a long one\nuser: ana", "password: [redacted]\nuser: ana"],
  ["Passord: blå oter 7\nsenha=lontra7", 'Passord: [redacted]\nsenha="[redacted]"'],
  ["API_TOKEN=abc LLM_PROVIDER=openai PATH=/bin", "API_TOKEN=[redacted] LLM_PROVIDER=openai PATH=/bin"],
  ['{"password":"ab\\"cd","input_tokens":5}', '{"password":"[redacted]","input_tokens":5}'],
  ['{"msg":"runs with HOST=box","n":1}', '{"msg":"runs with HOST=[redacted]","n":1}'],
  ['["--api-key","abcd1234","--token","--verbose"]', '["--api-key","[redacted]","--token","--verbose"]'],
  ["server --token --verbose", "server --token --verbose"],
  ["Error: Invalid token: expected string", "Error: Invalid token: expected string"],
  [
    "It broke: my password is Hedgehog77! The API key for mail is 8f3a9c2b",
    "It broke: my password is [redacted] The API key for mail is [redacted]",
  ],
  ["Passordet mitt er pinnsvin, sier jeg", "Passordet mitt er [redacted] sier jeg"],
  ["Minha senha é ouriço. My PIN is 4711", "Minha senha é [redacted] My PIN is [redacted]"],
  ["I used password Hedgehog77! twice", "I used password [redacted] twice"],
  [
    "The password is not accepted, the token is missing",
    "The password is not accepted, the token is missing",
  ],
  ["redis://:s3cret@localhost:6379/0", "redis://[redacted]@localhost:6379/0"],
  ["Authorization: Basic YW5h\nAccept: */*", "Authorization: [redacted]\nAccept: */*"],
  ["GET /search?q=cats&page=2 200", "GET /search?q=[redacted]&page=[redacted] 200"],
  [`echo $? \${HOME?unset} really?`, `echo $? \${HOME?unset} really?`],
  ['{"msg":"to\\tbob@example.com"}', '{"msg":"to\\t[email]"}'],
  ["from Ana@Example.org to bob@example.org", "from Ana@Example.org to [email]"],
])("redacts %s", (text, redacted) => {
  expect(redact(text)).toBe(redacted);
  expect(redact(redacted)).toBe(redacted);
});

describe("folders", () => {
  it.each<[text: string, redacted: string]>([
    [String.raw`C:\Users\Ana Lima\x`, String.raw`~\x`],
    [String.raw`"C:\\Users\\ana lima\\x"`, String.raw`"~\\x"`],
    [String.raw`"{\"cwd\":\"C:\\\\Users\\\\Ana Lima\"}"`, String.raw`"{\"cwd\":\"~\"}"`],
    [String.raw`C:\Users\ANALIM~1\AppData`, String.raw`~\AppData`],
    ["C:/Users/Ana Lima/x and /c/Users/Ana Lima/y", "~/x and ~/y"],
    [
      String.raw`D:\.claude\projects\C--Users-Ana-Lima-letters\x`,
      String.raw`D:\.claude\projects\[redacted]\x`,
    ],
    [String.raw`D:\OneDrive - Contoso GmbH\letters`, String.raw`D:\[redacted]\letters`],
    ["/Library/CloudStorage/OneDrive-Contoso/x", "/Library/CloudStorage/[redacted]/x"],
  ])("tells %s as %s", (text, redacted) => {
    expect(redact(text)).toBe(redacted);
  });

  it("hides the system's home beside the one that it is given", () => {
    const forget = rememberHome("/home/ana");
    expect(redactText("in /data/home/x and /home/ana/y", "/data/home")).toBe("in ~/x and ~/y");
    forget();
  });

  it("finds a home with accents however they are written", () => {
    expect(redactText("/home/jose\u0301/x /home/jos\u00e9/y", "/home/jos\u00e9")).toBe("~/x ~/y");
    expect(redactText("/home/x", "/")).toBe("/home/x");
  });
});

// These stopped a half for seconds or longer, or made the regular expressions run out of room.
it.each([
  "\n",
  "(",
  "a.",
  "eyJ-",
  "a?",
  "-----BEGIN PRIVATE KEY-----\n",
  "token=[",
  'A="',
  "\\",
  "@a.",
  "a1-",
  "--key ",
  "//hooks.",
])("redacts a megabyte of %j", (piece) => {
  const text = `${piece.repeat(1_000_000 / piece.length)} token=hunter2`;
  expect(redactText(text, home)).not.toContain("hunter2");
});
