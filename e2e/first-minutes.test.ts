import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { type Browser, chromium } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { findChromium } from "../platform/desktop-host/src/chromium";
import { type Services, startServices } from "../platform/services/src/server";
import { type RunningMivo, startMivo } from "./mivo";

// A build for development looks for the sign-in at this address.
const port = 4817;
const address = `http://127.0.0.1:${port}`;

let services: Services;
let browser: Browser;
let data: string;
let mivo: RunningMivo;
const start = () =>
  startMivo({ data, appArguments: [`--platform-url=${address}`, `--relay-url=${address}`] });

beforeAll(async () => {
  services = await startServices({ port });
  browser = await chromium.launch({ executablePath: findChromium(process.env) });
  data = await mkdtemp(join(tmpdir(), "mivo-first-minutes-"));
  mivo = await start();
});
afterAll(async () => {
  await mivo?.stop();
  await browser?.close();
  await services?.close();
  await rm(data, { recursive: true, force: true });
});

const files = async () => {
  const entries = await readdir(data, { recursive: true, withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
};
const sidebar = () => mivo.page.getByRole("navigation");

it("takes a new person from the sign-in to a first teammate, though the Runtime dies meanwhile", async () => {
  await mivo.page.getByRole("button", { name: "Continue in browser" }).click();
  const { opened } = await mivo.desktop.until((state) => state.opened.length > 0);
  const signIn = await browser.newPage();
  await signIn.goto(opened[0]?.target ?? "");
  await signIn.getByRole("button", { name: "Continue with GitHub" }).click();
  await mivo.page.getByRole("textbox", { name: "Name" }).fill("Cassandra");

  const record = (await files()).find((file) => basename(file) === "daemon.json") ?? "";
  process.kill(JSON.parse(await readFile(record, "utf8")).pid, "SIGKILL");
  const startChat = mivo.page.getByRole("button", { name: "Start chat" });
  const isAdded = async () => {
    if (await startChat.isVisible()) await startChat.click({ timeout: 500 }).catch(() => {});
    return sidebar().getByText("Cassandra").isVisible();
  };
  await expect.poll(isAdded, { timeout: 20_000, interval: 500 }).toBe(true);
});

it("comes back with the person signed in", async () => {
  await mivo.stop();
  mivo = await start();
  await sidebar().getByText("Cassandra").waitFor();
});

it("leaves nothing of the account once the person signed out", async () => {
  await mivo.page.getByRole("link", { name: "Settings" }).click();
  await mivo.page.getByRole("button", { name: "Sign out" }).click();
  await mivo.page.getByRole("button", { name: "Continue in browser" }).waitFor();
  expect(await mivo.page.content()).not.toContain("ada@example.com");
  await mivo.stop();
  const traces: string[] = [];
  for (const file of await files())
    if ((await readFile(file)).includes("ada@example.com")) traces.push(file.slice(data.length));
  expect(traces).toEqual([]);
});
