/*
 * Checks the formatters against exact texts for four regions, then the separation of region from
 * text language, price decimals, locale fingerprints and joined lists. Results with unusual blanks
 * or minus signs pass through plain first, so that a comparison doesn't fail over characters that
 * look alike.
 */
import type { Locale } from "@mivo/shared/i18n/locales";
import { describe, expect, it } from "vitest";
import {
  formatCompact,
  formatCurrency,
  formatDate,
  formatList,
  formatNumber,
  formatShortDay,
  formatTime,
  formatUsd,
  formatWeekday,
  localeFormatFingerprint,
} from "./formats";

/** The formats hold several kinds of blanks, and other versions of the locale data others. */
const plain = (text: string) => text.replaceAll(/\s/g, " ").replaceAll("−", "-");

/**
 * Months count from 0, so this is Tuesday 3 November 2026 at 17:05. It is built in local time,
 * which the formatters also use, so the time zone of the machine doesn't matter.
 */
const date = new Date(2026, 10, 3, 17, 5);

describe("formats by region", () => {
  it("names days and months in the language of the text", () => {
    expect(formatWeekday(date, "nb-NO")).toBe("tirsdag");
    // Britain gets a named month, and as its language differs from the text's, the whole date
    // follows Portuguese.
    expect(plain(formatDate(date, "en-GB", "pt-BR"))).toBe("3 de nov. de 2026");
    // An all-numeric date has no words, so the region alone decides and the language is ignored.
    expect(plain(formatDate(date, "en-US", "nb-NO"))).toBe("11/3/2026");
    expect(plain(formatShortDay(date, "en-US", "nb-NO"))).toBe("tir. 3. nov.");
    expect(plain(formatShortDay(date, "en-US", "en"))).toBe("Tue, Nov 3");
  });

  it.each([
    [
      "en-GB",
      "3 Nov 2026",
      "17:05",
      "Tuesday",
      "Tue 3 Nov",
      "1,234.5",
      "200k",
      "-£5.50",
      "US$3",
      "US$0.000123",
    ],
    [
      "en-US",
      "11/3/2026",
      "5:05 PM",
      "Tuesday",
      "Tue, Nov 3",
      "1,234.5",
      "200K",
      "-£5.50",
      "$3",
      "$0.000123",
    ],
    [
      "nb-NO",
      "3.11.2026",
      "17:05",
      "tirsdag",
      "tir. 3. nov.",
      "1 234,5",
      "200k",
      "-5,50 £",
      "3 USD",
      "0,000123 USD",
    ],
    [
      "pt-BR",
      "03/11/2026",
      "17:05",
      "terça-feira",
      "ter., 3 de nov.",
      "1.234,5",
      "200 mil",
      "-£ 5,50",
      "US$ 3",
      "US$ 0,000123",
    ],
  ])("%s", (region, ...expected) => {
    // The order must match the columns of the table above, because the results are compared by
    // position.
    const texts = [
      formatDate(date, region),
      formatTime(date, region),
      formatWeekday(date, region),
      formatShortDay(date, region),
      formatNumber(1234.5, region),
      formatCompact(200_000, region),
      formatCurrency(-5.5, "GBP", region),
      formatUsd(3, region),
      formatUsd(0.000123, region),
    ];
    expect(texts.map(plain)).toEqual(expected);
  });

  it("shows cents unless a price is whole", () => {
    // 2 is an integer and drops the cents, 2.5 is padded to two decimals, and 1234.567 keeps its
    // third instead of being rounded.
    expect([2, 2.5, 1234.567].map((price) => formatUsd(price, "en-US"))).toEqual([
      "$2",
      "$2.50",
      "$1,234.567",
    ]);
  });

  it("tells two regions apart by any difference in what they write, and by nothing else", () => {
    const alike = (one: string, other: string) =>
      localeFormatFingerprint(one) === localeFormatFingerprint(other);
    expect(alike("nb", "nb-NO")).toBe(true);
    // The same language in two scripts: the names of days are enough to set them apart.
    expect(alike("sr-Cyrl", "sr-Latn")).toBe(false);
  });
});

it.each<[Locale, string, string]>([
  ["en", "A, B, and C", "A or B"],
  ["nb-NO", "A, B og C", "A eller B"],
  ["pt-BR", "A, B e C", "A ou B"],
])("joins names in %s", (locale, all, either) => {
  expect(formatList(["A", "B", "C"], locale)).toBe(all);
  // Two names take no comma, and the third argument replaces the default "and" with "or".
  expect(formatList(["A", "B"], locale, "disjunction")).toBe(either);
});
