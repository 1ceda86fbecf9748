import { describe, expect, it } from "vitest";
import { refusalBaseline, scrubbedRefusalMessage } from "./refusal";
import { redactText } from "./report-redact";

const scrub = (message: string, args: object, stopAtPath = false) =>
  scrubbedRefusalMessage({ message }, { ...args }, stopAtPath);

describe("a refusal's message", () => {
  it.each<[string, message: string, args: object, scrubbed: string]>([
    ["word for word", "No project named Letters", { name: "Letters" }, "No project named <value>"],
    ["in another letter case", "no project LETTERS OF ANA", { name: "Letters of Ana" }, "no project <value>"],
    ["with other slashes", "not found: letters/of/ana", { dir: "letters\\of\\ana" }, "not found: <value>"],
    ["escaped", String.raw`refused "a \"dear\" \u0041na"`, { text: 'a "dear" Ana' }, 'refused "<value>"'],
    [
      "in its accents' other form",
      "no project Jose\u0301s Briefe",
      { name: "Josés Briefe" },
      "no project <value>",
    ],
    ["with other blanks", "no project Letters of Ana", { name: " Letters of\nAna\n" }, "no project <value>"],
    ["in part", "no project Letters of…", { name: "Letters of Ana" }, "no project <value>…"],
    ["deep inside", "what is Letters", { a: [{ b: "Letters" }] }, "what is <value>"],
    ["shortly", "no project ANA", { name: "Ana" }, "no project "],
    ["too short to tell", "no project an", { name: "an" }, "no project an"],
    ["as a word of the product", "opus cannot plan", { model: "opus", mode: "plan" }, "opus cannot plan"],
    ["as part of a placeholder", "the value Letters", { a: "Letters", b: "value" }, "the <value> <value>"],
    ["not at all, being much longer", "too long", { text: "word ".repeat(300_000) }, "too long"],
    ["not at all", "open /home/ana/x failed", {}, "open <path> failed"],
    ["beside a path with blanks", "open C:\\Users\\Ana Lima\\x: no", { a: "Letters" }, "open <path> no"],
  ])("hides a value that it repeats %s", (_how, message, args, scrubbed) => {
    expect(scrub(message, args)).toBe(scrubbed);
  });

  it("hides what an earlier scrub left of a value", () => {
    const message = redactText("cannot send Dear ana@example.org, goodbye", "");
    expect(scrub(message, { text: "DEAR ana@example.org, goodbye" })).not.toMatch(/dear|goodbye/i);
  });

  it("ends before the first path, or before a value that reaches into it", () => {
    const message = "cannot open my letters /home/ana/x for reading";
    expect(scrub(message, {}, true)).toBe("cannot open my letters ");
    const args = { name: "my letters /home" };
    expect(refusalBaseline({ message }, args, true)).toMatchObject({ baseline: "cannot open ", pathAt: 12 });
  });

  it("keeps nothing that it cannot look through", () => {
    const long = `${"x".repeat(2001)} Ana`;
    expect(scrub(long, { name: "Letters" })).toBe("<value>");
    expect(scrub(long, {})).toHaveLength(500);
    const manyValues = Array.from({ length: 100 }, (_, index) => `a letter with number ${index}`);
    expect(scrub("no project of Ana", { manyValues })).toBe("<value>");
  });
});
