/*
 * Tests which pairs of tasks count as the same job. An unrelated task stands first in each list,
 * so the pair has to be found further on.
 */
import { expect, it } from "vitest";
import { findDuplicateTasks, keptBothKey } from "./duplicates";

const task = (name: string, description: string | null = null, coworker_id = "ada") => ({
  id: name,
  name,
  description,
  task: { coworker_id, skill: name.toLowerCase().replaceAll(" ", "-") },
});
/**
 * Has seven words of three or more letters; adding "today" makes eight, so the two descriptions
 * share 7 of 8.
 */
const LETTER = "Writes the letter about last week's orders";

it.each<[what: string, alike: boolean, first: ReturnType<typeof task>, second: ReturnType<typeof task>]>([
  ["share their names' words", true, task("Weekly report"), task("Weekly sales report")],
  ["have one word in common", false, task("Report"), task("Weekly report")],
  ["do the same under other names", true, task("Report", LETTER), task("Mail", `${LETTER} today`)],
  ["belong to two coworkers", false, task("Weekly report"), task("Weekly sales report", null, "ben")],
  ["differ in accents alone", true, task("Café menü"), task("Cafe menu")],
])("sees whether two tasks that %s are one", (_what, alike, first, second) => {
  const items = [task("Water the plants"), first, second];
  expect(findDuplicateTasks(items, [])).toEqual(alike ? [first, second] : null);
  // The key is made with the ids the other way round, so this also shows that their order does not
  // matter.
  expect(findDuplicateTasks(items, [keptBothKey(second.id, first.id)])).toBeNull();
});
