import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, delimiter, join } from "node:path";
import { chromium } from "playwright-core";
import { expect, it, vi } from "vitest";
import { startModelServer } from "../platform/ai-apps/src/model-server";
import { openCodeEnvironment } from "../platform/ai-apps/src/opencode";
import { findChromium } from "../platform/desktop-host/src/chromium";
import { startServices } from "../platform/services/src/server";
import { startMivo } from "./mivo";
import { signInWithCoworker } from "./sign-in";

it("lets a person work with the real OpenCode", async () => {
  const folder = await mkdtemp(join(tmpdir(), "mivo-opencode-"));
  const commands = join(import.meta.dirname, "../node_modules/.bin");
  const [model, services, browser] = await Promise.all([
    startModelServer(),
    startServices(),
    chromium.launch({ executablePath: findChromium(process.env) }),
  ]);
  const environment = openCodeEnvironment(join(folder, "opencode"), model.url);
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
  vi.stubEnv("PATH", [commands, process.env.PATH].join(delimiter));
  const mivo = await startMivo({ data: join(folder, "data"), services: services.origin });
  const { page } = mivo;
  try {
    await signInWithCoworker(mivo, browser, "Ana");
    const message = `tool write ${JSON.stringify({ filePath: "plan.md", content: "Water the plants" })}`;
    await page.getByRole("textbox", { name: "Message Ana" }).fill(message);
    await page.keyboard.press("Enter");
    await page.getByText("The tool answered:").waitFor({ timeout: 150_000 });
    await page.getByRole("button", { name: "Wrote to plan.md" }).waitFor();
    const runtime = await mivo.runtimeFolder();
    const made = (await readdir(runtime, { recursive: true })).find((path) => basename(path) === "plan.md");
    expect(await readFile(join(runtime, made ?? ""), "utf8")).toBe("Water the plants");
  } finally {
    await mivo.stop();
    await Promise.all([browser.close(), services.close(), model.close()]);
    vi.unstubAllEnvs();
    await rm(folder, { recursive: true, force: true });
  }
});
