import { readFile } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { credentialOption } from "@mivo/shared/connectors/command-line";
import type { ConnectorDefinition, ConnectorTransport, FoundConnector } from "@mivo/shared/connectors/store";
import { ENGINE_IDS, type EngineId } from "@mivo/shared/records/product-fields";
import { z } from "zod";
import { digestOf } from "../digest";
import { runToEnd } from "../harness/child";
import { appEnvironment, type Environment, findCommand } from "../harness/environment";
import { referenceTo, separateArguments, separateSecrets } from "./definition";

const TextsSchema = z.record(z.string(), z.string()).optional();

/** A server in an AI app's settings. The apps agree on most names. */
const ServerSchema = z.looseObject({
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
type Server = z.infer<typeof ServerSchema>;

const ServersSchema = z.record(z.string(), z.unknown()).catch({});
const SettingsSchema = z.looseObject({
  mcpServers: ServersSchema,
  mcp: ServersSchema,
  projects: z.record(z.string(), z.looseObject({ mcpServers: ServersSchema })).catch({}),
});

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

/** Where the apps that write their settings as JSON keep them, from the person's folder on. */
const SETTINGS_FILES: Readonly<Partial<Record<EngineId, string>>> = {
  claude: ".claude.json",
  copilot: ".copilot/mcp-config.json",
  cursor: ".cursor/mcp.json",
  opencode: ".config/opencode/opencode.json",
  antigravity: ".gemini/antigravity/mcp_config.json",
};

/** A connector of another app. */
export interface FoundServer {
  readonly found: FoundConnector;
  /** With its secrets still in it, but for those in a command. */
  readonly definition: ConnectorDefinition;
}

/** The connectors that the person's AI apps have, each once. */
export async function findConnectors(
  environment: Environment,
  apps: readonly EngineId[] = ENGINE_IDS,
): Promise<readonly FoundServer[]> {
  const found = new Map<string, FoundServer>();
  const files = apps.flatMap((app) => {
    const file = SETTINGS_FILES[app];
    if (file === undefined) return app === "codex" ? [[app, askCodex] as const] : [];
    return [[app, ({ HOME = homedir() }: Environment) => readSettings(join(HOME, file))] as const];
  });
  const settings = await Promise.all(files.map(([, read]) => read(environment)));
  for (const [index, [app]] of files.entries()) {
    const { mcpServers = {}, mcp = {}, projects = {} } = settings[index] ?? {};
    const places = [
      { source: { app }, servers: { ...mcpServers, ...mcp } },
      ...Object.entries(projects).map(([project, own]) => ({
        source: { app, project },
        servers: own.mcpServers,
      })),
    ];
    for (const { source, servers } of places) {
      for (const [name, value] of Object.entries(servers)) {
        const server = ServerSchema.safeParse(value).data;
        const read = server && readServer(name, server, source);
        if (!read) continue;
        const { id, sources } = read.found;
        const known = found.get(id);
        found.set(id, known ? withSources(known, sources) : read);
      }
    }
  }
  return [...found.values()];
}

const withSources = (server: FoundServer, sources: FoundConnector["sources"]): FoundServer => ({
  ...server,
  found: { ...server.found, sources: [...server.found.sources, ...sources] },
});

/** The names of the connectors that an AI app has in a folder by its own settings. */
export async function ownConnectors(
  environment: Environment,
  app: EngineId,
  cwd: string,
): Promise<readonly string[]> {
  const found = await findConnectors(environment, [app]);
  const isThere = ({ project = cwd }: FoundConnector["sources"][number]) => project === cwd;
  return found.flatMap(({ found: { sources, definition } }) =>
    sources.some(isThere) ? definition.name : [],
  );
}

type Settings = z.infer<typeof SettingsSchema>;

/** Codex has its settings in a form of its own, and tells them when it is asked. */
async function askCodex(environment: Environment): Promise<Settings | null> {
  const command = findCommand("codex", environment);
  if (command === null) return null;
  const end = await runToEnd(command, ["mcp", "list", "--json"], {
    env: appEnvironment(environment),
    cwd: tmpdir(),
    timeoutMs: CODEX_TIMEOUT_MS,
    maxOutput: CODEX_MAX_OUTPUT,
  });
  if (end?.code !== 0) return null;
  try {
    const servers = z.array(z.unknown()).parse(JSON.parse(end.output));
    const known = servers.flatMap((server) => CodexServerSchema.safeParse(server).data ?? []);
    const mcpServers = Object.fromEntries(known.map((server) => [server.name, readCodexServer(server)]));
    return SettingsSchema.parse({ mcpServers });
  } catch {
    return null;
  }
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
  return { ...more, url, ...(Object.keys(headers).length > 0 && { headers }) };
}

async function readSettings(file: string): Promise<Settings | null> {
  try {
    return SettingsSchema.parse(JSON.parse(await readFile(file, "utf8")));
  } catch {
    // The app is not there, or its settings are its own affair.
    return null;
  }
}

function readServer(
  name: string,
  server: Server,
  source: FoundConnector["sources"][number],
): FoundServer | null {
  const { disabled, enabled = true } = server;
  const transport = readTransport(server);
  if (!transport || disabled || !enabled || name.trim() === "") return null;
  const { definition, flagged } = withoutCommandKeys({ name, transport });
  const separated = separateSecrets(definition);
  const isSiteWithoutKey =
    transport.type !== "stdio" && separated.address === null && Object.keys(separated.keys).length === 0;
  const ignored = (["cwd", "timeout", "default"] as const).filter((setting) => setting in server);
  return {
    definition,
    found: {
      // Two accounts of one service differ only in their secrets.
      id: digestOf(JSON.stringify({ name, transport })),
      sources: [source],
      definition: separated.definition,
      flagged_keys: [...flagged],
      sign_in: false,
      ...(isSiteWithoutKey ? { sign_in_unknown: true } : {}),
      ...(ignored.length > 0 ? { ignored } : {}),
    },
  };
}

function readTransport(server: Server): ConnectorTransport | null {
  const url = server.url ?? server.serverUrl;
  if (server.command !== undefined) {
    const [command = "", ...first] = [server.command].flat();
    const env = server.env ?? server.environment;
    return { type: "stdio", command, args: [...first, ...(server.args ?? [])], ...(env ? { env } : {}) };
  }
  if (url === undefined || !/^https?:/.test(url) || !URL.canParse(url)) return null;
  const type = server.type === "sse" ? "sse" : "http";
  return { type, url, ...(server.headers ? { headers: server.headers } : {}) };
}

/** Leaves out the keys among a command's arguments, which the person can then add, and tells where they stood. */
function withoutCommandKeys(definition: ConnectorDefinition): {
  readonly definition: ConnectorDefinition;
  readonly flagged: readonly string[];
} {
  const { transport } = definition;
  if (transport.type !== "stdio") return { definition, flagged: [] };
  const { args: all = [] } = transport;
  const { args } = separateArguments(all);
  const flagged = args.flatMap((arg, index) =>
    arg === all[index]
      ? []
      : [(credentialOption(all, index) ?? credentialOption(all, index - 1))?.name ?? arg],
  );
  return { definition: { ...definition, transport: { ...transport, args } }, flagged };
}
