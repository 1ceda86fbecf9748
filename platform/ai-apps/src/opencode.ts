import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** The environment in which OpenCode keeps everything in a folder and knows one model: the one at an address. */
export function openCodeEnvironment(folder: string, modelUrl: string): Readonly<Record<string, string>> {
  const config = {
    model: "local/scripted",
    small_model: "local/scripted",
    enabled_providers: ["local"],
    autoupdate: false,
    share: "disabled",
    provider: {
      local: {
        npm: "@ai-sdk/openai-compatible",
        name: "On this computer",
        options: { baseURL: modelUrl, apiKey: "none" },
        models: { scripted: { name: "Scripted" } },
      },
    },
  };
  return {
    OPENCODE_CONFIG_CONTENT: JSON.stringify(config),
    OPENCODE_DISABLE_MODELS_FETCH: "1",
    XDG_CONFIG_HOME: join(folder, "config"),
    XDG_DATA_HOME: join(folder, "data"),
    XDG_STATE_HOME: join(folder, "state"),
    XDG_CACHE_HOME: join(folder, "cache"),
  };
}

/** Leaves there what an OpenCode leaves that was ended while it looked for packages. */
export function leaveLocked(folder: string): void {
  const key = createHash("sha1")
    .update(`npm-install:${join(folder, "config", "opencode")}`)
    .digest("hex");
  const lock = join(folder, "state", "opencode", "locks", `${key}.lock`);
  mkdirSync(lock, { recursive: true });
  writeFileSync(join(lock, "heartbeat"), "");
}
