import { bench, describe } from "vitest";
import { sentryPrivacy } from "./diagnostic-privacy";
import { redactJsonText } from "./json-redact";
import { redactText } from "./report-redact";

const SIZE = 500_000;
const filledWith = (piece: string) => piece.repeat(Math.ceil(SIZE / piece.length)).slice(0, SIZE);

/** The odd texts once took the square of their length; now they should keep up with ordinary lines. */
const texts = {
  "log lines": filledWith(
    '{"ts":"2025-03-05T12:00:00.000Z","level":"info","msg":"GET /sessions?page=2 in /home/ana/x","ms":12,"input_tokens":5}\n',
  ),
  "blank lines": filledWith("\n"),
  "open brackets": filledWith("("),
  "half an address": filledWith("a."),
  "half a web token": filledWith("eyJ-"),
  "keys without an end": filledWith("-----BEGIN PRIVATE KEY-----\n"),
  "open quotes": filledWith('A="'),
  "open lists": filledWith("token=["),
};

describe.each([
  ["a log", (text: string) => redactText(text, "/home/ana")],
  ["a breadcrumb", sentryPrivacy.scrubDiagnosticText],
])("half a megabyte as %s", (_road, scrub) => {
  for (const [what, text] of Object.entries(texts)) bench(what, () => void scrub(text));
});

describe("records", () => {
  const records = (count: number) =>
    Array.from({ length: count }, (_, id) => ({
      id,
      cwd: `/home/ana/${id}`,
      title: `Letter ${id}`,
      secret: "x",
    }));
  const redact = (value: unknown) => void redactJsonText(value, (text) => redactText(text, "/home/ana"));
  const [few, many] = [records(200), records(2000)];
  bench("two hundred", () => redact(few));
  bench("ten times as many", () => redact(many));
});
