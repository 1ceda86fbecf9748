import { expect, it } from "vitest";
import { readSystemFormats } from "./locale";

const fails = () => {
  throw new Error("not today");
};
const reports = (locale: string) => () => ({ locale, timeZone: "Europe/Oslo" });

it.each([
  [reports("de-DE-u-co-phonebk"), fails, { locale: "de-DE", timeZone: "Europe/Oslo" }],
  [
    reports("tlh"),
    () => ["nb-NO"],
    {
      locale: "en-GB",
      timeZone: "Europe/Oslo",
      diagnostic: '[region] source=default reported=["tlh"] resolved=en-GB input=os',
    },
  ],
  [
    fails,
    () => ["not a tag", "pt-BR", "en"],
    {
      locale: "pt-BR",
      diagnostic:
        '[region] source=preferred-languages reported=["pt-BR","en"] resolved=pt-BR input=preferred-languages',
    },
  ],
  [
    fails,
    fails,
    {
      locale: "en-GB",
      diagnostic: "[region] source=default reported=[] resolved=en-GB input=preferred-languages",
    },
  ],
])("reads the system's formats (%#)", (readFormat, preferredLanguages, formats) => {
  expect(readSystemFormats(readFormat, preferredLanguages)).toEqual(formats);
});
