import { mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { chromium } from "playwright-core";
import { vi } from "vitest";
import { type AppState, putApp } from "../platform/ai-apps/src/condition";
import { findChromium } from "../platform/desktop-host/src/chromium";
import { installScriptedApps } from "../platform/runtime/src/harness/testing";
import { startServices } from "../platform/services/src/server";
import { type RunningMivo, startMivo } from "./mivo";
import { signInWithCoworker } from "./sign-in";

export interface SignedInMivo extends RunningMivo {
  /** For the test's own files; it goes with the rest. */
  readonly folder: string;
  /** Where the online services answer. */
  readonly services: string;
  /** Breaks a scripted AI app, uses its plan up and so on, from this moment on; "well" repairs it. */
  putApp(app: EngineId, state: AppState): void;
}

/** The whole application with the scripted AI apps and the online services, and a person in a new chat with "Ana". */
export async function startSignedInMivo(apps: readonly string[] = ["Claude"]): Promise<SignedInMivo> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), "mivo-signed-in-")));
  for (const [name, value] of Object.entries(await installScriptedApps(folder))) vi.stubEnv(name, value);
  const services = await startServices();
  const browser = await chromium.launch({ executablePath: findChromium(process.env) });
  const mivo = await startMivo({ data: join(folder, "data"), services: services.origin });
  const stop = async () => {
    await mivo.stop();
    await services.close();
    vi.unstubAllEnvs();
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  };
  try {
    await signInWithCoworker(mivo, browser, "Ana", apps);
  } catch (error) {
    await stop();
    throw error;
  } finally {
    await browser.close();
  }
  return {
    ...mivo,
    folder,
    services: services.origin,
    putApp: (app, state) => putApp(join(folder, "state"), app, state),
    stop,
  };
}
