import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium } from "playwright-core";
import { afterAll, beforeAll, it, vi } from "vitest";
import { findChromium } from "../platform/desktop-host/src/chromium";
import { installScriptedApps } from "../platform/runtime/src/harness/testing";
import { type Services, startServices } from "../platform/services/src/server";
import { type RunningMivo, startMivo } from "./mivo";
import { signInWithCoworker } from "./sign-in";

let folder: string;
let services: Services;
let browser: Browser;
let mivo: RunningMivo;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-limits-"));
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

const button = (name: string) => mivo.page.getByRole("button", { name, exact: true });
const limits = () => mivo.page.getByRole("region", { name: "Limits" });
async function write(message: string) {
  await mivo.page.getByRole("textbox", { name: "Message Ana" }).fill(message);
  await button("Send").click();
}

it("keeps a coworker from what the person wrote, who changes it from the chat", async () => {
  const { page } = mivo;
  await page.getByRole("link", { name: "Ana", exact: true }).click();
  await button("Add limit").click();
  await page.getByRole("textbox", { name: "Limit" }).fill("Never delete files");
  await button("Save limit").click();
  await limits().getByText("Never allowed. Mivo blocks it.").waitFor();

  // The chat waits until it is known what the limit means.
  await button("Start a direct chat with Ana").click();
  await write("run touch notes.txt");
  await button("Approve").click();
  await page.getByText("The command is done.").waitFor();
  await write("delete notes.txt");
  await page.getByText("Mivo stopped this. Limit: Never delete files").waitFor();
  await button("Ask me first instead").click();
  await page.getByText("“Never delete files” now asks you first. Ask Ana to try again.").waitFor();

  await write("delete notes.txt");
  await page.getByText("Limits changed. Ana follows the new limits from your next message.").waitFor();
  await button("Approve").click();
  await page.getByText("I deleted notes.txt.").waitFor();

  await button("Change this limit").click();
  await page.getByRole("textbox", { name: "Limit" }).fill("Never read secret/");
  await button("Save limit").click();
  // It goes on asking first.
  await limits().getByText("Asks you first.", { exact: false }).waitFor();
  await button("More actions for Never read secret/").click();
  await page.getByRole("menuitem", { name: "Remove limit" }).click();
  await button("Remove").click();
  await limits().getByText("No limits yet").waitFor();
});
