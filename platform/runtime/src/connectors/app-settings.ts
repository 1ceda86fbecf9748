import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { readableList } from "@mivo/shared/values/readable-list";
import { z } from "zod";
import { runToEnd } from "../harness/child";
import { appEnvironment, type Environment, findCommand, folderForLooks } from "../harness/environment";
import { referenceTo } from "./definition";

// What AI apps have written down of the servers that they use.

const TextsSchema = z.record(z.string(), z.string()).optional();

/** A server in an AI app's settings. The apps agree on most names. */
export const ServerSchema = z.looseObject({
  type: z.string().optional(),
  command: z.union([z.string(), z.array(z.string()).nonempty()]).optional(),
  args: z.array(z.string()).optional(),
  env: TextsSchema,
  environment: TextsSchema,
  url: z.string().optional(),
  serverUrl: z.string().optional(),
  headers: TextsSchema,
  enabled: z.boolean().optional(),
  disabled: z.boolean().optional(),
});
export type Server = z.infer<typeof ServerSchema>;

const ServersSchema = z.record(z.string(), z.unknown()).catch({});
const SettingsSchema = z.looseObject({
  mcpServers: ServersSchema,
  mcp: ServersSchema,
  projects: z
    .record(z.string(), z.looseObject({ mcpServers: ServersSchema }).catch({ mcpServers: {} }))
    .catch({}),
});
type Settings = z.infer<typeof SettingsSchema>;

/** Where the apps that write their settings as JSON keep them, from the person's folder on. */
const SETTINGS_FILES: Readonly<Partial<Record<EngineId, string>>> = {
  claude: ".claude.json",
  copilot: ".copilot/mcp-config.json",
  cursor: ".cursor/mcp.json",
  opencode: ".config/opencode/opencode.json",
  antigravity: ".gemini/antigravity/mcp_config.json",
};

/** Null where the app is not there, or has its settings in a way that is its own affair. */
export async function readAppSettings(app: EngineId, environment: Environment): Promise<Settings | null> {
  const { HOME = homedir() } = environment;
  const file = SETTINGS_FILES[app];
  try {
    if (file !== undefined) return SettingsSchema.parse(JSON.parse(await readFile(join(HOME, file), "utf8")));
    if (app === "vibe")
      return await readVibeSettings(await readFile(join(HOME, ".vibe/config.toml"), "utf8"));
    return app === "codex" ? await askCodex(environment) : null;
  } catch {
    return null;
  }
}

/** A server in Vibe's settings, which lists them with their names; a key is to come from a variable. */
const VibeServerSchema = z.looseObject({
  name: z.string(),
  api_key_env: z.string().optional(),
  api_key_header: z.string().default("Authorization"),
  api_key_format: z.string().default("Bearer {token}"),
  headers: TextsSchema,
});

async function readVibeSettings(text: string): Promise<Settings> {
  const { parse } = await import("smol-toml");
  const { mcp_servers } = z
    .looseObject({ mcp_servers: readableList(VibeServerSchema).catch([]) })
    .parse(parse(text));
  const mcpServers = mcp_servers.map((server) => {
    const { name, api_key_env: key, api_key_header, api_key_format, headers, ...rest } = server;
    const own = key ? { [api_key_header]: api_key_format.replace("{token}", () => referenceTo(key)) } : {};
    return [name, { ...rest, headers: { ...headers, ...own } }] as const;
  });
  return SettingsSchema.parse({ mcpServers: Object.fromEntries(mcpServers) });
}

const CODEX_TIMEOUT_MS = 15_000;
const CODEX_MAX_OUTPUT = 1_000_000;

const Texts = z.record(z.string(), z.string()).nullish();

/** A server as Codex tells of it. Some values are to come from variables. */
const CodexServerSchema = z.object({
  name: z.string(),
  enabled: z.boolean(),
  transport: z.discriminatedUnion("type", [
    z.object({
      type: z.literal("stdio"),
      command: z.string(),
      args: z.array(z.string()),
      env: Texts,
      env_vars: z.array(z.string()).catch([]),
      cwd: z.string().nullish(),
    }),
    z.object({
      type: z.literal("streamable_http"),
      url: z.string(),
      bearer_token_env_var: z.string().nullish(),
      http_headers: Texts,
      env_http_headers: Texts,
    }),
  ]),
  tool_timeout_sec: z.number().nullish(),
});

/** Codex has its settings in a form of its own, and tells them when it is asked. */
async function askCodex(environment: Environment): Promise<Settings | null> {
  const command = findCommand("codex", environment);
  if (command === null) return null;
  const end = await runToEnd(command, ["mcp", "list", "--json"], {
    env: appEnvironment(environment),
    cwd: folderForLooks(environment),
    timeoutMs: CODEX_TIMEOUT_MS,
    maxOutput: CODEX_MAX_OUTPUT,
  });
  if (end?.code !== 0) return null;
  const known = readableList(CodexServerSchema).parse(JSON.parse(end.output));
  const mcpServers = Object.fromEntries(known.map((server) => [server.name, readCodexServer(server)]));
  return SettingsSchema.parse({ mcpServers });
}

function readCodexServer({
  enabled,
  transport,
  tool_timeout_sec: timeout,
}: z.infer<typeof CodexServerSchema>): Server {
  const more = { enabled, ...(timeout && { timeout }) };
  if (transport.type === "stdio") {
    const { command, args, env, env_vars, cwd } = transport;
    const passed = Object.fromEntries(env_vars.map((name) => [name, referenceTo(name)]));
    return { ...more, command, args, env: { ...passed, ...env }, ...(cwd && { cwd }) };
  }
  const { url, bearer_token_env_var: token, http_headers, env_http_headers } = transport;
  const named = Object.entries(env_http_headers ?? {}).map(([name, variable]) => [
    name,
    referenceTo(variable),
  ]);
  const headers = {
    ...http_headers,
    ...Object.fromEntries(named),
    ...(token && { Authorization: `Bearer ${referenceTo(token)}` }),
  };
  return { ...more, url, headers };
}
