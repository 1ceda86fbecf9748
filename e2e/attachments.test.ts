import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium } from "playwright-core";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { findChromium } from "../platform/desktop-host/src/chromium";
import { installScriptedApps } from "../platform/runtime/src/harness/testing";
import { type Services, startServices } from "../platform/services/src/server";
import { type RunningMivo, startMivo } from "./mivo";
import { signInWithCoworker } from "./sign-in";

const sharp = createRequire(import.meta.url)("sharp");

let folder: string;
let services: Services;
let browser: Browser;
let mivo: RunningMivo;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-attachments-"));
  for (const [name, value] of Object.entries(await installScriptedApps(folder))) vi.stubEnv(name, value);
  services = await startServices();
  browser = await chromium.launch({ executablePath: findChromium(process.env) });
  mivo = await startMivo({ data: join(folder, "data"), services: services.origin });
  await signInWithCoworker(mivo, browser, "Ana");
});
afterAll(async () => {
  await mivo?.stop();
  await browser?.close();
  await services?.close();
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

const composer = () => mivo.page.getByRole("textbox", { name: "Message Ana" });
const button = (name: string) => mivo.page.getByRole("button", { name, exact: true });
const ready = () => mivo.page.getByText("Ready", { exact: true });
async function choose(files: Readonly<Record<string, Buffer>>) {
  const paths = Object.keys(files).map((name) => join(folder, name));
  for (const [name, data] of Object.entries(files)) await writeFile(join(folder, name), data);
  // The composer's own; the chat has another one for what its coworker asks for.
  await mivo.page.getByLabel("Upload files").last().setInputFiles(paths);
}
async function send() {
  await button("Send").and(mivo.page.locator(":enabled")).waitFor();
  await composer().press("Enter");
}

it("sends a large picture, holds back a broken one with a word, and opens what was sent", async () => {
  const size = { width: 8000, height: 6250 };
  const photo = await sharp({ create: { ...size, channels: 3, background: "teal" } })
    .jpeg()
    .toBuffer();
  await composer().waitFor();
  await choose({ "sea.jpg": photo, "broken.png": Buffer.from("nothing") });
  await mivo.page.getByText("The file’s contents don’t match its format.").waitFor();
  await ready().waitFor();
  await composer().fill("files");
  expect(await button("Send").isEnabled()).toBe(false);
  await button("Remove broken.png").click();
  await send();

  await mivo.page.getByText("a picture, image/jpeg").waitFor();
  await button("Open image: sea.jpg").click();
  const large = mivo.page.getByRole("dialog").getByRole("img", { name: "sea.jpg" });
  await expect
    .poll(() => large.evaluate((picture: HTMLImageElement) => picture.complete && picture.naturalWidth))
    .toBe(1568);
  await mivo.page.keyboard.press("Escape");
  expect(await mivo.page.getByRole("dialog").count()).toBe(0);
});

it("answers a coworker's request for a file, without a word and over the end of the Runtime", async () => {
  await composer().fill("need receipt.pdf");
  await send();
  const card = mivo.page.getByRole("region", { name: "Add receipt.pdf to this chat" });
  await card.waitFor();
  await choose({ "receipt.pdf": Buffer.concat([Buffer.from("%PDF-1.7"), Buffer.alloc(12_000_000)]) });
  await mivo.page.getByText(/^Uploading… .* of 11 MiB$/).waitFor();
  await mivo.killRuntime();
  await ready().waitFor();
  await send();
  await mivo.page
    .getByRole("listitem")
    .filter({ hasText: "receipt.pdf" })
    .getByText("PDF", { exact: true })
    .waitFor();
  await expect.poll(() => card.count()).toBe(0);
});
