import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { startTestScreen, type TestScreen } from "../platform/computer-use-driver/src/testing-screen";
import { findChromium } from "../platform/desktop-host/src/chromium";
import { type SignedInMivo, startSignedInMivo } from "./signed-in";

const SENTENCE = "Grüße aus Ærøskøbing 👋";
const SCREEN = ["DISPLAY", "DBUS_SESSION_BUS_ADDRESS", "XDG_RUNTIME_DIR", "WAYLAND_DISPLAY"];

let screen: TestScreen;
let mivo: SignedInMivo;
/** The person's own browser, beside Mivo on their screen. */
let browser: Browser;
let note: Page;

beforeAll(async () => {
  screen = await startTestScreen();
  for (const name of SCREEN) vi.stubEnv(name, screen.environment[name]);
  mivo = await startSignedInMivo();
  browser = await chromium.launch({
    ...{ executablePath: findChromium(process.env), headless: false },
    env: { ...screen.environment } as Record<string, string>,
  });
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

/** Answers what the desktop asks, and gives the whole question. */
async function answer(title: string, button: string): Promise<void> {
  await mivo.desktop.until(({ dialogs }) =>
    dialogs.some((dialog) => dialog.kind === "message" && dialog.message.includes(title)),
  );
  await mivo.desktop.send("answer-message", { button });
}

it("lets a coworker type in the person's browser, once they allow both, until they are stopped", async () => {
  const { page, desktop } = mivo;
  const newChat = new URL(page.url()).hash;
  const go = (hash: string) =>
    page.evaluate((next) => {
      location.hash = next;
    }, hash);
  await go(newChat.replace("personal", "coworker").replace(/new$/, "advanced"));
  await page.getByRole("switch", { name: "Computer use" }).check();
  await answer("Your teammate can use your computer’s apps", "Continue");

  await go(newChat);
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
  expect((await desktop.send("state")).notifications).toMatchObject([
    { title: "Your teammate is using your computer" },
  ]);
  await bar.getByRole("button", { name: "Stop" }).click();
  await bar.waitFor({ state: "detached" });
  await desktop.until(({ dialogs, notifications }) => dialogs.length + notifications.length === 0);
  expect(await note.getByRole("textbox").inputValue()).toBe("");

  await write(type);
  await answer("Let your teammate use", "Allow");
  await expect.poll(() => note.getByRole("textbox").inputValue(), { timeout: 20_000 }).toBe(SENTENCE);
});
