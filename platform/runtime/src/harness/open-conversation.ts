import type {
  AgentCapabilities,
  ClientContext,
  McpServer,
  NewSessionRequest,
} from "@agentclientprotocol/sdk";
import { RUNTIME_SERVER } from "@mivo/shared/tools/tables";
import { AgentError, type AgentStart, type ConnectorServer } from "./agent";
import type { AppProcess } from "./app-process";
import { ownVariables } from "./connector-variables";
import { readFailure } from "./failure";
import type { ReportedSettings } from "./settings";

interface OpenedConversation {
  readonly conversation: string;
  readonly startedFresh: string | null;
  readonly unsupportedConnectors: readonly string[];
  readonly takesPictures: boolean;
  readonly settings: ReportedSettings;
}

/** Goes on with the conversation that the session had, or begins one; rejects with what the app answers. */
export async function openConversation(
  { agent, beside: { meta, ...beside }, capabilities, withheld }: AppProcess,
  start: AgentStart,
): Promise<OpenedConversation> {
  const agentCapabilities = await capabilities;
  const connectors = start.connectors.filter(({ id }) => !beside.connectors?.includes(id));
  const where = {
    ...sessionPlace({ ...start, connectors }, agentCapabilities, withheld),
    ...(meta && { _meta: meta }),
  };
  const unsupportedConnectors = connectors
    .filter((server) => !canReach(agentCapabilities, server))
    .map(({ id }) => id);
  const able = { unsupportedConnectors, takesPictures: agentCapabilities.promptCapabilities?.image === true };
  let startedFresh: string | null = null;
  if (start.conversation !== null) {
    try {
      return {
        conversation: start.conversation,
        startedFresh: null,
        ...able,
        settings: await goOn(agent, agentCapabilities, { ...where, sessionId: start.conversation }),
      };
    } catch (error) {
      const failure = readFailure(error);
      if (failure.type !== "failed") throw new AgentError(failure);
      startedFresh = failure.message;
    }
  }
  const created = await agent.request("session/new", where);
  return { conversation: created.sessionId, startedFresh, ...able, settings: created };
}

/** Every app can start a server itself; the other ways are its choice. */
const canReach = ({ mcpCapabilities }: AgentCapabilities, { way: { type } }: ConnectorServer): boolean =>
  type === "stdio" || Boolean(mcpCapabilities?.[type]);

const pairs = (texts: Readonly<Record<string, string>>) =>
  Object.entries(texts).map(([name, value]) => ({ name, value }));

const describeServer = (
  { name, way }: Omit<ConnectorServer, "id">,
  withheld: readonly string[],
): McpServer =>
  way.type === "stdio"
    ? { name, command: way.command, args: [...way.args], env: pairs(ownVariables(way.env, withheld)) }
    : { type: way.type, name, url: way.url, headers: pairs(way.headers) };

function sessionPlace(
  { cwd, directories, tools, connectors }: AgentStart,
  able: AgentCapabilities,
  withheld: readonly string[],
): NewSessionRequest {
  const headers = { Authorization: `Bearer ${tools.token}` };
  const own: ConnectorServer = {
    id: "",
    name: RUNTIME_SERVER,
    way: { type: "http", url: tools.url, headers },
  };
  return {
    cwd,
    mcpServers: [own, ...connectors]
      .filter((server) => canReach(able, server))
      .map((server) => describeServer(server, withheld)),
    ...(able.sessionCapabilities?.additionalDirectories ? { additionalDirectories: [...directories] } : {}),
  };
}

async function goOn(
  agent: ClientContext,
  { sessionCapabilities, loadSession }: AgentCapabilities,
  session: NewSessionRequest & { readonly sessionId: string },
): Promise<ReportedSettings> {
  if (sessionCapabilities?.resume) return agent.request("session/resume", session);
  if (loadSession) return (await agent.request("session/load", session)) ?? {};
  throw new Error("The AI app keeps no conversations");
}
