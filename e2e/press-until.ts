import type { Locator } from "playwright-core";
import { expect } from "vitest";

/** Presses a button wherever it shows, until what it is for has happened: while there is no Runtime, a press fails. */
export async function pressUntil(button: Locator, hasHappened: () => Promise<boolean>): Promise<void> {
  const press = async () => {
    if (await button.isVisible()) await button.click({ timeout: 3000 }).catch(() => {});
    return hasHappened();
  };
  await expect.poll(press, { interval: 500 }).toBe(true);
}
