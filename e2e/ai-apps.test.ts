import { mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { EngineLoginEvent, InstallStepEvent } from "@mivo/shared/engines/contract";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { startInstallServer } from "../platform/ai-apps/src/install-server";
import { type RunningMivo, startMivo } from "./mivo";

let folder: string;
let server: Awaited<ReturnType<typeof startInstallServer>>;
let mivo: RunningMivo;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-ai-apps-"));
  const stateFolder = join(folder, "state");
  server = await startInstallServer({ program: resolve("dist/ai-apps/ai-apps.js"), stateFolder });
  const { close: _, ...sources } = server;
  vi.stubEnv("MIVO_DEV_ENGINES", JSON.stringify(sources));
  mivo = await startMivo();
  await mivo.page.evaluate(() => {
    window.heard = [];
    window.mivo?.onEngineInstallStep?.((event) => window.heard.push(event as InstallStepEvent));
    window.mivo?.onEngineLoginOutput?.((event) => window.heard.push(event as EngineLoginEvent));
  });
});
afterAll(async () => {
  await mivo?.stop();
  await server?.close();
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

declare global {
  interface Window {
    heard: (InstallStepEvent | EngineLoginEvent)[];
  }
}

const ask = (member: "engineInstall" | "engineLogin" | "engineStatus", payload: unknown) =>
  mivo.page.evaluate(([name, body]) => window.mivo?.[name]?.(body as never), [member, payload] as const);

/** What a sign-in has said, once it says something. */
const said = async (operation: string) => {
  const find = () =>
    mivo.page.evaluate(
      (id) => window.heard.findLast((event) => "output" in event && event.operation_id === id),
      operation,
    );
  await expect.poll(find).toMatchObject({ output: expect.stringContaining("https://") });
};

it("installs AI apps from their makers", async () => {
  expect(await ask("engineInstall", { id: "claude" })).toMatchObject({ ok: true, step: "script" });
  expect(await ask("engineInstall", "antigravity")).toMatchObject({ ok: true, step: "zip" });
  const heard = await mivo.page.evaluate(() => window.heard);
  expect(heard).toContainEqual({ id: "claude", step: "script", index: 1, count: 2, percent: 100 });
  expect(heard).toContainEqual({ id: "antigravity", step: "zip", index: 1, count: 1, percent: 100 });
  expect(await readdir(join(await mivo.runtimeFolder(), "engines/antigravity"))).toEqual(["1.5.23"]);
});

it("signs in to several at once, with a code, after a sign-in that was given up", async () => {
  const [first, second, other] = [crypto.randomUUID(), crypto.randomUUID(), crypto.randomUUID()];
  const givenUp = ask("engineLogin", { id: "claude", operation_id: first });
  await said(first);
  await ask("engineLogin", { action: "cancel", operation_id: first });
  expect(await givenUp).toEqual({ ok: false, error: "failed" });

  const claude = ask("engineLogin", { id: "claude", operation_id: second });
  const antigravity = ask("engineLogin", { id: "antigravity", operation_id: other });
  await Promise.all([said(second), said(other)]);
  expect(await ask("engineLogin", { code: "any#code" })).toEqual({ ok: true, code: 0 });
  expect(await claude).toEqual({ ok: true, code: 0 });
  expect(await ask("engineLogin", { code: "any#code" })).toEqual({ ok: false, error: "invalid" });
  await ask("engineLogin", { id: "antigravity", operation_id: other, code: "4/0code" });
  expect(await antigravity).toEqual({ ok: true, code: 0 });
  expect(await ask("engineStatus", "claude")).toEqual({ ok: true, code: 0 });
});
