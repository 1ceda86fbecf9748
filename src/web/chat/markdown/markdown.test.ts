/*
 * Checks the gallery's markdown samples in a real browser page: clipboard, scrolling, ids, a
 * worker's pieces and kept elements. One page serves the tests except the one for long code, which
 * opens its own. The desktop is a stub that notes each request in `asked`, and how many it holds
 * decides the next answer, so the tests depend on their order: the first expects exactly its own
 * two requests there.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { galleryAddress, type RunningGallery, startGallery } from "../../../../e2e/gallery";

let gallery: RunningGallery;
let page: Page;
const asked: unknown[] = [];
beforeAll(async () => {
  gallery = await startGallery();
  page = await gallery.newPage({
    userAgent: "Macintosh",
    permissions: ["clipboard-read", "clipboard-write"],
  });
  // The request is noted before the answer is chosen, so it counts itself: the first path asked
  // for gets `ok: false` (1 > 1), the second `ok: true` (2 > 1).
  await page.exposeFunction("askDesktop", (request: object) => {
    asked.push(request);
    return "command" in request ? { status: "paste" } : { ok: asked.length > 1 };
  });
  // Has to be added before `goto`, since an init script runs only in documents that are loaded
  // after it.
  await page.addInitScript(() => {
    const askDesktop = (request: unknown) => Reflect.get(window, "askDesktop")(request);
    const mivo = { features: {}, openLocalPath: askDesktop, openCodeTerminal: askDesktop };
    Object.assign(window, { mivo });
  });
  await page.goto(galleryAddress({ only: ["markdown", "notices"] }));
});
// `gallery` is still unset here when `startGallery` fails.
afterAll(() => gallery?.close());

const samples = () => page.locator("#markdown");
const text = () => samples().locator(".mivo-markdown").first();
const clipboard = () => page.evaluate(() => navigator.clipboard.readText());

it("opens files on the computer, and says when that fails", async () => {
  await text().getByRole("link", { name: "the notes" }).click();
  await page.getByText("couldn’t find or open that file").waitFor();
  await page.getByRole("button", { name: "Try again" }).last().press("Enter");
  await expect.poll(() => asked).toEqual([{ path: "notes/q3.md" }, { path: "notes/q3.md" }]);
  await expect.poll(() => page.getByText("couldn’t find or open that file").count()).toBe(0);
});

it("copies code, and brings a single command to the terminal", async () => {
  const [command, code] = [text().locator("pre").first(), text().locator("pre").nth(1)];
  await code.locator("..").getByRole("button", { name: "Copy code" }).click();
  await code.locator("..").getByRole("button", { name: "Copied" }).waitFor();
  expect(await clipboard()).toBe(await code.textContent());

  expect(await text().getByRole("button", { name: "Open in Terminal" }).count()).toBe(1);
  await text().getByRole("button", { name: "Open in Terminal" }).click();
  await text().getByText("Command copied.").waitFor();
  // A code block's text ends with a line break that the command sent to the terminal does not
  // have.
  expect(asked.at(-1)).toEqual({ command: (await command.textContent())?.trimEnd() });
  expect(await clipboard()).toBe("npm run check -- --quarter 3");
});

it("leads to a footnote without leaving the screen", async () => {
  const address = page.url();
  const note = text().getByText("The shop does it on Mondays");
  await text().getByRole("link", { name: "1", exact: true }).click();
  await expect
    .poll(() => note.evaluate((element) => element.getBoundingClientRect().top < innerHeight))
    .toBe(true);
  expect(page.url()).toBe(address);
  // Ids are compared across all markdown on the page, so two texts with the same prefix and
  // footnotes of the same number would fail here.
  const ids = await page.locator(".mivo-markdown [id]").evaluateAll((all) => all.map(({ id }) => id));
  expect(new Set(ids).size).toBe(ids.length);
});

it("draws a long code block piece by piece, as a worker cut it under the page's own policy", async () => {
  // With its clock at rest, the page gives the worker all the time that a busy computer needs.
  const patient = await gallery.newPage({ permissions: ["clipboard-read", "clipboard-write"] });
  await patient.clock.install({ time: 0 });
  await patient.clock.pauseAt(1000);
  await patient.goto(galleryAddress({ only: ["markdown"] }));
  const code = patient.locator("#long-code");
  await code.getByText("readOrder(128)").waitFor();
  // The worker has not answered while the clock rests, so only a first piece may be drawn.
  expect(await code.getByText("readOrder(129)").count()).toBe(0);
  await patient.clock.resume();
  await code.getByText("readOrder(400)").waitFor();
  await code.getByRole("button", { name: "Copy code" }).click();
  const copied = () => patient.evaluate(() => navigator.clipboard.readText());
  await expect.poll(async () => (await copied()).split("\n").length).toBe(401);
  await patient.close();
});

it("keeps what is drawn while the text grows", async () => {
  const arriving = samples().locator("[data-markdown-density]").last();
  await arriving.getByText("Writing a table…").waitFor();
  await page.getByRole("button", { name: "Write", exact: true }).click();
  // A handle stays bound to this one element, where a locator would look again and find a
  // replacement. `isConnected` therefore tells whether the heading was kept.
  const heading = await arriving.getByText("What differs").elementHandle();
  await arriving.getByText("Open questions").waitFor();
  expect(await heading?.evaluate((element) => element.isConnected)).toBe(true);
});
