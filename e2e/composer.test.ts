import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { galleryAddress, type RunningGallery, startGallery } from "./gallery";

let gallery: RunningGallery;
let page: Page;

beforeAll(async () => {
  gallery = await startGallery();
  page = await gallery.newPage();
  await page.goto(galleryAddress({ only: ["composer"] }));
});
afterAll(() => gallery.close());

const fieldIn = (id: string) => page.locator(`#${id} textarea`);
const focused = () => page.evaluate(() => document.activeElement?.closest("[id]")?.id);

it("sends with Enter, takes no blank message, and has the focus back for the next one", async () => {
  const field = fieldIn("composer-empty");
  await field.click();
  await page.keyboard.type("  ");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Shift+Enter");
  await page.keyboard.type("Hello");
  expect(await field.inputValue()).toBe("  \nHello");
  await page.keyboard.press("Enter");
  // The field is empty from the moment on in which the message is on its way.
  await expect.poll(() => field.inputValue()).toBe("");
  await expect.poll(() => field.isEnabled()).toBe(true);
  await page.keyboard.type("Next");
  expect(await field.inputValue()).toBe("Next");
});

it("leaves the focus where the person took it while a message was on its way", async () => {
  const other = fieldIn("composer-long");
  await fieldIn("composer-empty").focus();
  await page.keyboard.press("Enter");
  await other.click();
  await expect.poll(() => fieldIn("composer-empty").isEnabled()).toBe(true);
  expect(await focused()).toBe("composer-long");
});

it("grows with its text up to eight lines", async () => {
  const heightOf = async (id: string) => (await fieldIn(id).boundingBox())?.height ?? 0;
  const line = await heightOf("composer-working");
  expect(await heightOf("composer-long")).toBe(8 * line);
});

it("leaves an input method the key that ends its composition", async () => {
  const field = fieldIn("composer-empty");
  await field.fill("");
  await field.focus();
  const input = await page.context().newCDPSession(page);
  await input.send("Input.imeSetComposition", { text: "にほん", selectionStart: 3, selectionEnd: 3 });
  await input.send("Input.dispatchKeyEvent", {
    type: "rawKeyDown",
    key: "Enter",
    windowsVirtualKeyCode: 229,
  });
  await input.send("Input.insertText", { text: "日本" });
  expect(await field.inputValue()).toBe("日本");
  expect(await field.isEnabled()).toBe(true);
});

it("mentions coworkers by keyboard alone, and only sends once the list is closed", async () => {
  const field = fieldIn("composer-thread");
  const list = page.getByRole("listbox", { name: "Find a teammate" });
  await field.click();
  await page.keyboard.type("Ask @an");
  expect(await list.getByRole("option").allTextContents()).toEqual(["AAnaLead", "AAnabel"]);
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Tab");
  await page.keyboard.type("and @bo");
  await page.keyboard.press("Escape");
  expect(await list.count()).toBe(0);
  await page.keyboard.press("Backspace");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Home");
  await page.keyboard.type("Please ");
  await page.keyboard.press("Enter");
  const sent = page.locator("#composer-thread output");
  expect(await sent.textContent()).toBe("Please Ask @Anabel and @Bo  → anabel,bo");
});

it("mentions whose whole name is typed, whoever else has that in theirs", async () => {
  const field = fieldIn("composer-thread");
  await field.fill("");
  await page.keyboard.type("@bel");
  expect(await page.getByRole("option").allTextContents()).toEqual(["AAnabel", "BBel"]);
  await page.keyboard.press("Enter");
  expect(await field.inputValue()).toBe("@Bel ");
});

const quoteButton = () => page.getByRole("button", { name: "Quote in reply" });

it("leads from answer to answer and through their text by keyboard", async () => {
  const focusedText = () => page.evaluate(() => document.activeElement?.textContent);
  const selected = () => page.evaluate(() => String(getSelection()).trim());
  await fieldIn("composer-quote").fill("Hi");
  await page.keyboard.press("Shift+Tab");
  expect(await focusedText()).toContain("I found both.");
  await page.keyboard.press("Alt+ArrowUp");
  expect(await focusedText()).toContain("The totals agree.");
  await page.keyboard.press("Shift+ArrowDown");
  expect(await selected()).toBe("The totals agree.");
  await quoteButton().waitFor();
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  expect(await fieldIn("composer-quote").inputValue()).toBe("Hi\n\n> The totals agree.\n\n");
});

it("quotes what was selected with the pointer, once the button is let go", async () => {
  await fieldIn("composer-quote").fill("");
  const from = await page.getByText("The totals agree.").boundingBox();
  const to = await page.getByText("Two orders are missing.").boundingBox();
  if (!from || !to) throw new Error("There are no answers.");
  await page.mouse.move(from.x + 1, from.y + 5);
  await page.mouse.down();
  await page.mouse.move(to.x + to.width, to.y + to.height - 5, { steps: 5 });
  expect(await page.evaluate(() => String(getSelection()))).toContain("missing");
  expect(await quoteButton().count()).toBe(0);
  await page.mouse.up();
  await quoteButton().click();
  expect(await fieldIn("composer-quote").inputValue()).toBe(
    "> The totals agree.\n> \n> Two orders are missing.\n\n",
  );
  await quoteButton().waitFor({ state: "detached" });
});

it("takes the next letters as the answer of who wants to give another one than there is", async () => {
  const questions = await gallery.newPage();
  await questions.goto(galleryAddress({ only: ["transcript"] }));
  await questions.getByRole("button", { name: "Other", exact: true }).first().click();
  await questions.keyboard.type("Sent");
  expect(await questions.getByRole("textbox", { name: "Your answer" }).first().inputValue()).toBe("Sent");
});
