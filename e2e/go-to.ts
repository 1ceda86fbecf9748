import type { Page } from "playwright-core";

/** Opens a screen by its address, as a link does. */
export function goTo(page: Page, hash: string): Promise<void> {
  return page.evaluate((next) => {
    location.hash = next;
  }, hash);
}
