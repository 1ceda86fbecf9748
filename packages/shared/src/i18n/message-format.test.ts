/*
 * Checks formatMessage and the two locale checks by tables, whose rows are spread into the
 * parameters of one test body each. Plural rules are English throughout; a row can change only how
 * numbers are written.
 */
import { describe, expect, it } from "vitest";
import { CATALOGUE_KEY, LocaleRequestSchema } from "./locales";
import { formatMessage, type MessageArguments } from "./message-format";

/**
 * An exact "=0" is looked for before the plural category. English puts 0 under "other", so without
 * that order a count of 0 would give "0 items" instead of "none".
 */
const items = "{count, plural, =0 {none} one {# item} other {# items}}";
/**
 * English ordinals go by the last digits: 22 falls under "two" and gives "22nd", while 11 falls
 * under "other" and gives "11th", not "11st".
 */
const ordinal = "{n, selectordinal, one {#st} two {#nd} few {#rd} other {#th}}";
const kinds = "{kind, select, a {A} other {B}}";
/**
 * Shows which number "#" means. A select passes the outer one on, so n 1000 with who "me" gives
 * "my 1,000". An inner plural replaces it only within its own braces: n 3 and m 7 give "7 of 3".
 */
const nested =
  "{n, plural, one {# one} other {{who, select, me {my #} other {{m, plural, other {#}} of #}}}}";

/**
 * Rows without a fourth value pass undefined, so formatLocale falls back to "en". The row with "a}
 * {b" shows that an argument's value is put in as it is and never parsed for braces.
 */
const formatted: readonly [text: string, values: MessageArguments, result: string, formatLocale?: string][] =
  [
    ["It's {agent}'s turn, '{agent}' #1", { agent: "Ada" }, "It's Ada's turn, 'Ada' #1"],
    ["{ agent }", { agent: "a} {b" }, "a} {b"],
    [items, { count: 0 }, "none"],
    [items, { count: 1 }, "1 item"],
    [items, { count: 1234.5678 }, "1,234.568 items"],
    [items, { count: 1234 }, "1\u00a0234 items", "nb-NO"],
    ["{n, plural, =2.5 {half} other {#}}", { n: 2.5 }, "half"],
    ["{n, plural, other {first} other {second}}", { n: 1 }, "first"],
    [ordinal, { n: 22 }, "22nd"],
    [ordinal, { n: 11 }, "11th"],
    [kinds, { kind: "c" }, "B"],
    ["{kind, select, a {} other { and # more }}!", { kind: "a" }, "!"],
    ["{kind, select, a {} other { and # more }}!", { kind: "b" }, " and # more !"],
    [nested, { n: 1000, who: "me" }, "my 1,000"],
    [nested, { n: 3, who: "you", m: 7 }, "7 of 3"],
  ];

/**
 * toThrow looks for the given string within the message, so most rows leave out the position. In
 * "{Count}" it is 6, the closing brace, because the name has been read before it is checked.
 * "{toString}" must count as missing although objects inherit that name.
 */
const refused: readonly [text: string, values: MessageArguments, error: string][] = [
  ["a}", {}, "unbalanced } at 1 in: a}"],
  ["{Count}", {}, 'bad argument name "Count" at 6 in: {Count}'],
  ["{first_name}", {}, 'bad argument name "first_name"'],
  ["{name", {}, 'expected ","'],
  ["{n, number}", { n: 1 }, 'unsupported argument type "number"'],
  ["{n, plural, offset:1 other {#}}", { n: 1 }, "unsupported plural offset"],
  ["{n, plural, other}", { n: 1 }, 'selector "other" has no body'],
  ["{n, plural, {#}}", { n: 1 }, "option without a selector"],
  ["{n, plural, other {#}", { n: 1 }, "option without a selector"],
  ["{n, select, a {x} other {y", { n: "a" }, "unterminated message"],
  ["{kind, select, a {A}}", { kind: "c" }, 'No option matches "c" and there is no other option'],
  [items, {}, 'Message is missing the argument "count"'],
  ["{toString}", {}, 'Message is missing the argument "toString"'],
  [items, { count: "1" }, 'Argument "count" must be a finite number'],
  [items, { count: Number.NaN }, 'Argument "count" must be a finite number'],
];

describe("formatMessage", () => {
  it.each(formatted)("formats %s with %o as %s", (text, values, result, formatLocale) => {
    expect(formatMessage(text, values, "en", formatLocale)).toBe(result);
  });

  it.each(refused)("refuses %s with %o: %s", (text, values, error) => {
    expect(() => formatMessage(text, values, "en")).toThrow(error);
  });
});

describe("locales", () => {
  // Each segment has to begin with a small letter and there must be at least two, which is why
  // "chat" and "chat.2nd" fail.
  it.each([
    ["chat.composer.send", true],
    ["common.tryAgain_2", true],
    ["chat", false],
    ["Chat.send", false],
    ["chat..send", false],
    ["chat.send.", false],
    ["chat.2nd", false],
  ])("tells whether %s is a message key", (key, valid) => {
    expect(CATALOGUE_KEY.test(key)).toBe(valid);
  });

  // Codes are compared exactly, capitals included, and the strict object refuses the extra
  // "region" even beside a valid locale.
  it.each([
    [{ locale: "pt-BR" }, true],
    [{ locale: "pt-br" }, false],
    [{ locale: "en-GB" }, false],
    [{ locale: "en", region: "GB" }, false],
  ])("tells whether %o is a locale request", (request, valid) => {
    expect(LocaleRequestSchema.safeParse(request).success).toBe(valid);
  });
});
