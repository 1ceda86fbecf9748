import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { galleryAddress, type RunningGallery, startGallery } from "./gallery";

let gallery: RunningGallery;
let page: Page;

beforeAll(async () => {
  gallery = await startGallery();
  page = await gallery.newPage();
  await page.goto(galleryAddress({ only: ["panels"] }));
});
afterAll(() => gallery.close());

const strip = () => page.getByRole("tablist").first();
const names = () => strip().getByRole("tab").allTextContents();
const focused = () => page.evaluate(() => document.activeElement?.textContent);

it("closes tabs by keyboard, and has the focus on a neighbour", async () => {
  await strip().getByRole("tab", { name: "Map" }).focus();
  await page.keyboard.press("ArrowLeft");
  expect(await focused()).toBe("Budget of the coming year");
  await page.keyboard.press("Delete");
  await expect.poll(focused).toBe("Map");
  await page.keyboard.press("Delete");
  await expect.poll(focused).toBe("Chat details");
  expect(await names()).toEqual(["Pimbo’s tasks", "Chat details"]);
});

it("lets the person put the tabs in order", async () => {
  const [first, second] = await strip().getByRole("tab").all();
  await second?.dragTo(first as NonNullable<typeof first>, { targetPosition: { x: 2, y: 8 } });
  await expect.poll(names).toEqual(["Chat details", "Pimbo’s tasks"]);
});

it("keeps what was typed into a view, and the focus, in full screen", async () => {
  const place = () => page.frameLocator("iframe").getByRole("textbox", { name: "Place" });
  await place().fill("Tromsø");
  await page.getByRole("button", { name: "Full screen" }).click();
  const view = page.getByRole("dialog", { name: "Live view: Map" });
  const close = view.getByRole("button", { name: "Close view" });
  const hasFocus = () => close.evaluate((button) => button === document.activeElement);
  await expect.poll(hasFocus).toBe(true);
  expect(await place().inputValue()).toBe("Tromsø");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Tab");
  await expect.poll(hasFocus).toBe(true);
  await close.press("Enter");
  await view.waitFor({ state: "detached" });
  expect(await place().inputValue()).toBe("Tromsø");
});
