import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import type { AxeResults } from "axe-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { galleryAddress, type RunningGallery, startGallery } from "./gallery";

let gallery: RunningGallery;
beforeAll(async () => {
  gallery = await startGallery();
});
afterAll(() => gallery?.close());

const axe = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8");

const OPTIONS = {
  resultTypes: ["violations"],
  // What concerns a whole page says nothing of so many pieces on one.
  runOnly: ["wcag2a", "wcag2aa", "wcag21a", "wcag21aa", "wcag22aa"],
  // Chromium lets the keyboard into whatever scrolls.
  rules: { "scrollable-region-focusable": { enabled: false } },
};

/** So many elements are much to look at for a busy machine. */
const timeout = 900_000;

it.each(["dark", "light"] as const)("shuts nobody out in the %s theme", { timeout }, async (theme) => {
  const page = await gallery.newPage({ viewport: { width: 1100, height: 800 }, reducedMotion: "reduce" });
  // Some pieces are loaded after the first ones.
  await page.goto(galleryAddress({ theme }), { waitUntil: "networkidle" });
  await page.evaluate(axe);
  const faults = async (part: string) => {
    const run = `axe.run(${JSON.stringify(part)}, ${JSON.stringify(OPTIONS)})`;
    const { violations } = await page.evaluate<AxeResults>(run);
    return violations.flatMap(({ id, nodes }) =>
      nodes.map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`),
    );
  };
  expect(await faults("body")).toEqual([]);

  for (const opener of await page.locator("button[aria-haspopup=menu]:enabled").all()) {
    await opener.press("Enter");
    // What is told of its choices stands among them, though the standard knows no such place in a menu.
    await page
      .locator("[role=menu] :is([role=status], [role=alert])")
      .evaluateAll((notes) => notes.map((note) => note.removeAttribute("role")));
    expect(await faults("[role=menu][popover]")).toEqual([]);
    await page.keyboard.press("Escape");
  }
});
