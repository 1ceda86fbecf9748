import { type Browser, chromium } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { findChromium } from "../platform/desktop-host/src/chromium";
import type { EnvelopeItem } from "../platform/services/src/reports";
import { type Services, startServices } from "../platform/services/src/server";
import { type RunningMivo, startMivo } from "./mivo";
import { endFirstRun, signIn } from "./sign-in";

let services: Services;
let browser: Browser;
let mivo: RunningMivo;
beforeAll(async () => {
  services = await startServices();
  browser = await chromium.launch({ executablePath: findChromium(process.env) });
  mivo = await startMivo({ services: services.origin });
});
afterAll(async () => {
  await mivo?.stop();
  await browser?.close();
  await services?.close();
});

interface SentEvent {
  readonly exception?: { readonly values?: readonly { readonly value?: string }[] };
  readonly breadcrumbs?: readonly { readonly message?: string }[];
  readonly tags?: Readonly<Record<string, string>>;
  readonly contexts?: Readonly<Record<string, Readonly<Record<string, unknown>>>>;
}

const events = () =>
  services
    .received()
    .filter(({ kind }) => kind === "envelope")
    .flatMap(({ content }) => (content as { items: readonly EnvelopeItem[] }).items)
    .filter(({ header }) => header.type === "event")
    .map(({ payload }) => payload as SentEvent);

/** What goes with a person's own report, by file name; the report itself is "feedback". */
const problemReport = () => {
  const envelopes = services.received().flatMap(({ kind, content }) => {
    const { items } = content as { items: readonly EnvelopeItem[] };
    return kind === "envelope" && items.some(({ header }) => header.type === "feedback") ? [items] : [];
  });
  return new Map(envelopes[0]?.map(({ header, payload }) => [header.filename ?? header.type, payload]));
};

/** A change of screen fails. */
const breakTransitions = () =>
  mivo.page.evaluate(() => {
    // There is no animation while one is open, and the buttons of the window stand in one.
    for (const popover of document.querySelectorAll<HTMLElement>(":popover-open")) popover.hidePopover();
    document.startViewTransition = (update) => {
      const failed = Promise.resolve().then(async () => {
        if (typeof update === "function") await update();
        throw new TypeError("no such view");
      });
      const steps = { updateCallbackDone: failed, ready: failed, finished: failed };
      return { ...steps, skipTransition() {} } as unknown as ViewTransition;
    };
  });

it("reports errors once somebody is signed in, and never their words", async () => {
  await signIn(mivo, browser);
  await endFirstRun(mivo.page, "Ana");
  await mivo.page.evaluate(() => {
    setTimeout(() => {
      throw new RangeError("Ana's letter");
    });
  });
  const uncaught = () => events().find(({ exception }) => exception?.values?.[0]?.value === "renderer:error");
  await expect.poll(uncaught).toMatchObject({
    exception: { values: [{ type: "RangeError", mechanism: { handled: false } }] },
  });

  await breakTransitions();
  await mivo.page.getByRole("link", { name: "Settings" }).click();
  const transition = () => events().find(({ tags }) => tags?.error_site === "shell.page-transition");
  await expect.poll(transition).toMatchObject({
    tags: { crash_kind: "unhandledrejection", process: "renderer", os: process.platform },
    contexts: { report: { locale: "en", firstRunKnown: true }, page_transition: { error_name: "TypeError" } },
  });
  const trail = transition()?.breadcrumbs?.map(({ message }) => message);
  expect(trail).toContain("renderer error: Uncaught RangeError");
  expect(JSON.stringify(services.received())).not.toMatch(/Ana's letter|ada@example/);
});

it("sends a person's own report with a picture of the window, and without the secrets in it", async () => {
  const { page } = mivo;
  await page.keyboard.press("Control+Shift+B");
  const words = page.getByRole("textbox", { name: "What happened" });
  await words.fill("It broke with ghp_abcdefghijklmnopqrstuvwxyz0123456789");
  // A press too many loses no words.
  await page.keyboard.press("Escape");
  await words.waitFor({ state: "detached" });
  await page.keyboard.press("Control+Shift+B");
  await expect.poll(() => words.inputValue()).toContain("It broke");
  await page.getByRole("button", { name: "See everything that is sent" }).click();
  await page.getByRole("button", { name: /^report\.json/ }).click();
  await page.getByText('"message": "It broke with ‹secret›"').waitFor();
  await page.getByRole("button", { name: "Send", exact: true }).click();
  const sent = page.getByText(/Your reference is [0-9A-F]{8}/);
  await sent.waitFor();
  const report = problemReport();
  expect(report.get("feedback")).toMatchObject({
    contexts: {
      feedback: { message: "It broke with ‹secret›", contact_email: "ada@example.com" },
      report: { screen: "settings", screenshot: true, chat: false },
      health: { computer: { runtime: { connected: true } } },
    },
  });
  expect(report.has("screenshot.jpg")).toBe(true);
});
