/*
 * Checks that texts and figures follow two separate locales: words come from the text language,
 * while counts, clock times and numeric dates are written as in the region. Importing ./testing
 * matters because translate throws for a text that is not loaded.
 */
import type { Locale } from "@mivo/shared/i18n/locales";
import { describe, expect, it } from "vitest";
import "./testing";
import { translate } from "./translate";
import { formatWhen } from "./when";

describe("translate", () => {
  it.each<[count: number, locale: Locale, region: string, expected: string]>([
    [1, "en", "nb-NO", "Ran 1 step"],
    [12345, "en", "pt-BR", "Ran 12.345 steps"],
    [0, "nb-NO", "en-GB", "Kjørte 0 steg"],
    [1234, "pt-BR", "en-GB", "Executou 1,234 etapas"],
  ])("counts %i in %s with the figures of %s", (count, locale, region, expected) => {
    expect(translate("chat.steps.ran", { count }, locale, region)).toBe(expected);
  });

  it("refuses unknown keys and missing arguments", () => {
    // @ts-expect-error: no text has this key
    expect(() => translate("no.such.key", {}, "nb-NO")).toThrow('"no.such.key"');
    expect(() => translate("chat.steps.ran", {}, "en")).toThrow('"count"');
  });
});

describe("formatWhen", () => {
  const now = new Date(2026, 2, 30, 0, 2);
  const ago = (ms: number) => new Date(now.getTime() - ms);

  // Less than 60,000 ms ago is "just now"; beyond that the calendar day decides, not the hours
  // passed. With now at 00:02 on 30 March 2026, the whole 29th is "yesterday". A date 1 ms ahead
  // already shows its time.
  it.each<[date: Date, locale: Locale, region: string, expected: string]>([
    [ago(0), "en", "en-GB", "just now"],
    [ago(59_999), "nb-NO", "en-GB", "akkurat nå"],
    [ago(60_000), "en", "nb-NO", "today 00:01"],
    [ago(60_000), "pt-BR", "en-US", "hoje às 12:01 AM"],
    [ago(-1), "en", "en-GB", "today 00:02"],
    [new Date(2026, 2, 29, 23, 59), "en", "en-GB", "yesterday"],
    [new Date(2026, 2, 29, 0, 0), "pt-BR", "en-GB", "ontem"],
    [new Date(2026, 2, 28, 23, 59), "en", "en-GB", "28 Mar 2026"],
    [new Date(2026, 2, 31), "en", "en-US", "3/31/2026"],
    [new Date(2025, 2, 30), "en", "nb-NO", "30.3.2025"],
  ])("%s in %s for %s: %s", (date, locale, region, expected) => {
    // Intl may put a no-break space before "AM", so white space is evened out first.
    expect(formatWhen(date, now, locale, region).replaceAll(/\s/g, " ")).toBe(expected);
  });
});
