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
