import { chromium, type Page } from "playwright-core";
import { rolldown } from "rolldown";
import { findChromium } from "../platform/desktop-host/src/chromium";
import { servePage } from "./served-page";

const HTML =
  '<!doctype html><title>Module</title><div id="root"></div><script type="module" src="/page.js"></script>';

export interface ModulePage {
  readonly page: Page;
  /** Where the page finds the module, running in an empty document under the application's policy. */
  readonly address: string;
  close(): Promise<void>;
}

/** Bundles one module like the page's own code and starts a browser for it. */
export async function startModulePage(module: string): Promise<ModulePage> {
  const [script, browser] = await Promise.all([
    bundle(module),
    chromium.launch({ executablePath: findChromium(process.env) }),
  ]);
  const context = await browser.newContext();
  const files = new Map([
    ["index.html", HTML],
    ["page.js", script],
  ]);
  await servePage(context, "https://module.mivo", files);
  const page = await context.newPage();
  return { page, address: "https://module.mivo/index.html", close: () => browser.close() };
}

async function bundle(module: string): Promise<string> {
  const build = await rolldown({
    input: module,
    platform: "browser",
    logLevel: "warn",
    transform: { define: { "process.env.NODE_ENV": '"production"' } },
  });
  const { output } = await build.generate({ format: "esm" });
  await build.close();
  return output[0].code;
}
