import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type ModulePage, startModulePage } from "./module-page";
import type { Change } from "./readers-page";

let started: ModulePage;
beforeAll(async () => {
  started = await startModulePage(join(import.meta.dirname, "readers-page.tsx"));
  await started.page.goto(started.address);
});
afterAll(() => started?.close());

it.each<[Change, readers: readonly string[]]>([
  ["a piece of text", ["text of a"]],
  ["an event", ["text of a", "block of a", "events of a"]],
  ["a status", ["status of a"]],
  ["the same status", []],
  ["a read chat", ["chats"]],
  ["a renamed chat", ["chats", "title of c"]],
  ["a letter", ["draft of c"]],
])("draws for %s only what shows it", async (change, readers) => {
  expect(await started.page.evaluate((name) => window.drawnAfter(name), change)).toEqual(readers);
});

it("marks a chat read once more when something came while the mark before was being saved", async () => {
  const { page } = started;
  await page.waitForFunction(() => window.marks.length === 1);
  await page.evaluate(() => window.showSeen([10, 20]));
  await page.waitForFunction(() => window.marks.length === 2);
  expect(await page.evaluate(() => window.marks)).toEqual([5, 20]);
  // This comes while the second mark is being saved, and then the person leaves.
  await page.evaluate(() => window.showSeen([10, 30]));
  await page.evaluate(() => window.showSeen([40, 40, "another"]));
  await page.waitForFunction(() => window.marks.length === 3);
  expect(await page.evaluate(() => window.marks)).toEqual([5, 20, 30]);
});
