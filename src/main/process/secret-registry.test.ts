/*
 * Checks how secrets are replaced by markers in whole texts, in texts that arrive in chunks and in
 * JSON values, and which values count as plain JSON. The registries are filled through one helper
 * with short secrets that overlap each other, field names and enum members, so that the order of
 * matching and the say of the declared shape both show in the results.
 */
import { describe, expect, it } from "vitest";
import { z } from "zod";
import { isJsonSafe, SecretRegistry } from "./secret-registry";

const HOOK_TOKEN = `mvh_${"aZ9-_".repeat(9).slice(0, 43)}`;

function registry(secrets: Readonly<Record<string, string>>): SecretRegistry {
  const made = new SecretRegistry();
  for (const [label, value] of Object.entries(secrets)) made.remember(label, value);
  return made;
}

describe("text", () => {
  // The empty value is not remembered. The label `abc x` contains the secret `abc`; its marker
  // survives because the pattern takes a whole marker before it looks for secrets.
  const secrets = registry({ short: "abc", long: "abcdef", quoted: 'p"w\\d', "abc x": "zzz", none: "" });

  it.each([
    ["the longest secret wins", "1 abcdef 2 abc 3", "1 ‹secret long› 2 ‹secret short› 3"],
    ["a secret inside JSON text", JSON.stringify({ a: 'p"w\\d' }), '{"a":"‹secret quoted›"}'],
    ["markers stay, whatever their label holds", "‹secret abc x› zzz", "‹secret abc x› ‹secret abc x›"],
    ["hook tokens are never remembered", `at ${HOOK_TOKEN}.`, "at ‹secret learning_hook›."],
    ["nothing to hide", "plain mvh_ text", "plain mvh_ text"],
  ])("%s", (_name, input, output) => {
    expect(secrets.text(input)).toBe(output);
  });

  it("goes back to a snapshot", () => {
    const changed = registry({ a: "one" });
    const before = changed.snapshot();
    const seen = {};
    changed.markRedacted(seen);
    // The value is already known as `a`, so there is nothing new to look for and `seen` stays
    // marked; `two` is new and clears the marks.
    changed.remember("b", "one");
    expect(changed.isRedacted(seen)).toBe(true);
    changed.remember("b", "two");
    expect(changed.isRedacted(seen)).toBe(false);
    expect(changed.text("one two")).toBe("‹secret a› ‹secret b›");
    changed.restore(before);
    expect(changed.text("one two")).toBe("‹secret a› two");
  });
});

describe("stream", () => {
  const secrets = registry({ password: "hunter2", key: "2fast2", long: "hunter2!longer" });
  // In `hunter2fast2` two secrets share a character: the one that starts first is taken, and the
  // `fast2` left over matches nothing. `hunter2!long` stops short of the longer secret, so only
  // `hunter2` is replaced.
  const input = `log hunter2 and ${HOOK_TOKEN} and hunter2fast2 hunt ‹secret key› hunter2!long mvh_ hunter2`;
  const output =
    "log ‹secret password› and ‹secret learning_hook› and ‹secret password›fast2 hunt ‹secret key› ‹secret password›!long mvh_ ‹secret password›";

  it.each([1, 2, 3, 7, 20, 1000])("finds secrets split over chunks of %i characters", (size) => {
    const scrub = secrets.stream();
    let result = "";
    for (let at = 0; at < input.length; at += size) result += scrub("a", input.slice(at, at + size));
    expect(result + scrub("a", "", true)).toBe(output);
  });

  it("drops what another stream held back, and holds back no more than it must", () => {
    const scrub = secrets.stream();
    expect(scrub("a", "go hunt")).toBe("go ");
    expect(scrub("b", "er2 home")).toBe("er2 home");
  });
});

describe("json", () => {
  const secrets = registry({ s: "secret", n: "name", kind: "open" });
  const Shape = z.object({
    name: z.string().optional(),
    id: z.string().meta({ secretProtocol: true }),
    kind: z.enum(["open", "closed"]),
    env: z.record(z.string(), z.string().nullable()),
    list: z.array(z.discriminatedUnion("type", [z.object({ type: z.literal("open"), name: z.string() })])),
  });

  it("keeps what the shape declares and scrubs the rest, names of fields included", () => {
    // The list member is matched to its option by `type` alone, although its `name` is a number,
    // so `open` stays there. The keys of `env` are data, not declared fields, so `name` is
    // replaced there but kept at the top.
    const value = {
      name: "my name",
      id: "secret",
      kind: "open",
      env: { name: "secret", other: null },
      list: [{ type: "open", name: 1, "open secret": true }],
      secret: { name: 3 },
    };
    expect(secrets.json(value, Shape)).toEqual({
      name: "my ‹secret n›",
      id: "secret",
      kind: "open",
      env: { "‹secret n›": "‹secret s›", other: null },
      list: [{ type: "open", name: 1, "‹secret kind› ‹secret s›": true }],
      "‹secret s›": { "‹secret n›": 3 },
    });
  });

  it("lets no text through at a field of a closed set", () => {
    expect(secrets.json({ kind: "open secret" }, Shape)).toEqual({ kind: "‹secret kind› ‹secret s›" });
  });

  it("scrubs the JSON form of what JSON cannot carry", () => {
    const dates = registry({ day: "2026-01-02" });
    expect(dates.serialized({ at: new Date(Date.UTC(2026, 0, 2)), gone: undefined })).toEqual({
      at: "‹secret day›T00:00:00.000Z",
    });
  });
});

/**
 * The number at the bottom is not measured against the depth limit of 256, only objects and arrays
 * are: the innermost object of `nested(257)` sits at 256 and passes, that of `nested(258)` at 257
 * and fails.
 */
const nested = (levels: number): unknown => (levels === 0 ? 1 : { inner: nested(levels - 1) });

it.each([
  [{ a: [1, "x", null, true] }, true],
  [nested(257), true],
  [nested(258), false],
  [new Date(), false],
  [[Number.NaN], false],
  [{ run: () => {} }, false],
  [new Array(2), false],
  [{ a: undefined }, false],
])("tells whether a value is plain JSON (%#)", (value, safe) => {
  expect(isJsonSafe(value, 0)).toBe(safe);
});
