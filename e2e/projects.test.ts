import { mkdir, mkdtemp, readFile, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium } from "playwright-core";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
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
  folder = await realpath(await mkdtemp(join(tmpdir(), "mivo-projects-")));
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

it("makes a project of the folder that the person picks, and has a teammate work there", async () => {
  const { page, desktop } = mivo;
  const site = join(folder, "Web site");
  await mkdir(site);
  await button("New project").click();
  await page.getByRole("button", { name: "Choose a folder" }).click();
  await desktop.until(({ dialogs }) => dialogs.length > 0);
  await desktop.send("answer-open", { paths: [site] });
  await button("Create project").click();

  await page.getByRole("heading", { name: "Start a thread in Web site" }).waitFor();
  await page.getByRole("textbox", { name: "Message Ana" }).fill("write plan.md: the menu first");
  await page.keyboard.press("Enter");
  await page.getByText("I wrote plan.md").waitFor();
  expect(await readFile(join(site, "plan.md"), "utf8")).toBe("the menu first\n");
  const project = page.getByRole("navigation").getByRole("listitem").filter({ hasText: "Web site" });
  await project.getByRole("link", { name: "write plan.md" }).waitFor();
});
