import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Connection, Session } from "./connection";
import type { ExtensionApi, ExtensionEvent } from "./extension-messages";

/**
 * The host's hand in Chromium's own interface: an extension without pages and without a view of any page.
 * Through it the host sets the zoom, shows notifications, and hears what the person does to the window.
 */
export interface Extension {
  call<Name extends keyof ExtensionApi>(
    name: Name,
    ...args: Parameters<ExtensionApi[Name]>
  ): ReturnType<ExtensionApi[Name]>;
}

/** File name of the extension's worker. */
export const EXTENSION_WORKER = "mivo-worker.js";
const BINDING = "mivoTell";

/** Chromium makes the extension's id out of it. */
const KEY = "Mivo";
export const EXTENSION_ID = [...createHash("sha256").update(KEY).digest("hex").slice(0, 32)]
  .map((digit) => "abcdefghijklmnop"[Number.parseInt(digit, 16)])
  .join("");

export async function loadExtension(
  connection: Connection,
  folder: string,
  hosts: readonly string[],
  workerStarted: Promise<Session>,
  onEvent: (event: ExtensionEvent) => void,
): Promise<Extension> {
  const path = join(folder, "mivo-extension");
  mkdirSync(path, { recursive: true });
  const manifest = {
    manifest_version: 3,
    name: "Mivo",
    version: "1",
    key: Buffer.from(KEY).toString("base64"),
    permissions: ["tabs", "notifications", "idle", "settingsPrivate"],
    // Chromium zooms only pages that the extension may know of.
    host_permissions: hosts.map((end) => `https://*${end}/*`),
    background: { service_worker: EXTENSION_WORKER },
  };
  writeFileSync(join(path, "manifest.json"), JSON.stringify(manifest));
  writeFileSync(join(path, EXTENSION_WORKER), "");
  await connection.browser.send("Extensions.loadUnpacked", { path });

  const worker = await workerStarted;
  worker.on("Runtime.bindingCalled", ({ payload }) => onEvent(JSON.parse(payload) as ExtensionEvent));
  const evaluate = async (expression: string) => {
    const { result, exceptionDetails } = await worker.send("Runtime.evaluate", {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  };
  await Promise.all([worker.send("Runtime.enable"), worker.send("Runtime.addBinding", { name: BINDING })]);
  // On a busy computer the worker can be reached before Chromium has given it its interface.
  while ((await evaluate("typeof chrome")) !== "object") await sleep(10);
  await evaluate(readFileSync(new URL("./page/extension-worker.js", import.meta.url), "utf8"));
  return {
    call: ((name: string, ...args: readonly unknown[]) =>
      evaluate(`api.${name}(...${JSON.stringify(args)})`)) as Extension["call"],
  };
}
