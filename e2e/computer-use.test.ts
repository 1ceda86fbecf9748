import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { TestScreen } from "../platform/computer-use-driver/src/testing-screen";
import { findChromium } from "../platform/desktop-host/src/chromium";
import { answerMessage, startOwnScreen, turnOnComputerUse } from "./screen";
import { type SignedInMivo, startSignedInMivo } from "./signed-in";

const SENTENCE = "Grüße aus Ærøskøbing 👋";

let screen: TestScreen;
let mivo: SignedInMivo;
/** The person's own browser, beside Mivo on their screen. */
let browser: Browser;
let note: Page;

const isOnLinux = process.platform === "linux";

beforeAll(async () => {
  if (!isOnLinux) return;
  screen = await startOwnScreen();
  mivo = await startSignedInMivo();
  browser = await chromium.launch({ executablePath: findChromium(process.env), headless: false });
  note = await browser.newPage();
  await note.setContent("<textarea aria-label=Note autofocus></textarea>");
  // The new window has the focus in its address field.
  await note.getByRole("textbox").click();
});
afterAll(async () => {
  await browser?.close();
  await mivo?.stop();
  await screen?.stop();
});

it.runIf(isOnLinux)(
  "lets a coworker type in the person's browser, once they allow both, until they are stopped",
  async () => {
    const { page, desktop } = mivo;
    await turnOnComputerUse(mivo);

    const write = async (message: string) => {
      await page.getByRole("textbox", { name: "Message Ana" }).fill(message);
      await page.keyboard.press("Enter");
    };
    const type = `use cua-driver type_text ${JSON.stringify({ text: SENTENCE })}`;
    await write(type);
    // The person changes their mind while Mivo still asks.
    await desktop.until(({ dialogs }) => dialogs.length > 0);
    const bar = page.getByRole("status").filter({ hasText: "Ana is using your computer" });
    await bar.waitFor();
    // It lies over the page: a button that the person is about to press stays where it is.
    const title = page.locator("main header").first();
    expect(await title.evaluate((header) => header.getBoundingClientRect().top)).toBe(0);
    expect((await desktop.send("state")).notifications).toMatchObject([
      { title: "Your teammate is using your computer" },
    ]);
    await bar.getByRole("button", { name: "Stop" }).click();
    await bar.waitFor({ state: "detached" });
    await desktop.until(({ dialogs, notifications }) => dialogs.length + notifications.length === 0);
    expect(await note.getByRole("textbox").inputValue()).toBe("");

    await write(type);
    await answerMessage(mivo, "Let your teammate use", "Allow");
    await expect.poll(() => note.getByRole("textbox").inputValue()).toBe(SENTENCE);
  },
);
