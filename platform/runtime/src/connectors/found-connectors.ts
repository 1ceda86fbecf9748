import { digestOf } from "@mivo/node/digest";
import { credentialOption } from "@mivo/shared/connectors/command-line";
import type { ConnectorDefinition, ConnectorTransport, FoundConnector } from "@mivo/shared/connectors/store";
import { ENGINE_IDS, type EngineId } from "@mivo/shared/records/product-fields";
import type { Environment } from "../harness/environment";
import { readAppSettings, type Server, ServerSchema } from "./app-settings";
import { separateArguments, separateSecrets } from "./definition";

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
  const settings = await Promise.all(apps.map((app) => readAppSettings(app, environment)));
  for (const [index, app] of apps.entries()) {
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
    const env = given(server.env ?? server.environment);
    return { type: "stdio", command, args: [...first, ...(server.args ?? [])], ...(env && { env }) };
  }
  if (url === undefined || !/^https?:/.test(url) || !URL.canParse(url)) return null;
  const headers = given(server.headers);
  return { type: server.type === "sse" ? "sse" : "http", url, ...(headers && { headers }) };
}

/** Some apps write down that there are none. */
const given = (texts: Server["env"]) => (texts && Object.keys(texts).length > 0 ? texts : null);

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
