/*
 * Checks the search and the arrow stepping of the region list as plain functions, without
 * rendering the picker.
 */
import { expect, it } from "vitest";
import "../i18n/testing";
import { regionOptions } from "../i18n/region-options";
import { filterRegions, nextRegion } from "./region-picker";

it("finds a region by its country, its language or its tag", () => {
  const options = regionOptions("en");
  const found = (query: string) => filterRegions(options, query, "en").map(({ value }) => value);
  // The odd capitals are deliberate input: case must not matter on either side of the comparison.
  for (const query of ["norway", "Bokmål", "NB-no"]) expect(found(query)).toContain("nb-NO");
  expect(found("")).toHaveLength(options.length);
  expect(found("no such place")).toEqual([]);
});

it("goes around the ends of the list", () => {
  const values = ["system", "nb-NO", "pt-BR"];
  expect(nextRegion(values, "pt-BR", 1)).toBe("system");
  expect(nextRegion(values, "system", -1)).toBe("pt-BR");
  // With a single entry, a step lands on that same entry.
  expect(nextRegion(["system"], "system", 1)).toBe("system");
});
