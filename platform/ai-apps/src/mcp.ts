import type { McpServer } from "@agentclientprotocol/sdk";
import { RUNTIME_SERVER } from "@mivo/shared/tools/tables";
import { Client, StreamableHTTPClientTransport } from "@modelcontextprotocol/client";
import { StdioClientTransport } from "@modelcontextprotocol/client/stdio";
import { type CallResult, type Turn, textContent } from "./turn";

function transportTo(server: McpServer) {
  if ("command" in server)
    return new StdioClientTransport({
      command: server.command,
      args: server.args,
      env: Object.fromEntries(server.env.map(({ name, value }) => [name, value])),
    });
  return new StreamableHTTPClientTransport(new URL(server.url), {
    requestInit: { headers: server.headers.map(({ name, value }): [string, string] => [name, value]) },
  });
}

async function connect(servers: readonly McpServer[], serverName: string): Promise<Client> {
  const server = servers.find(({ name }) => name === serverName);
  if (!server)
    throw new Error(`No server ${serverName} is connected; there are: ${servers.map((s) => s.name)}`);
  const client = new Client({ name: "scripted-ai-app", version: "1.0.0" });
  await client.connect(transportTo(server));
  return client;
}

/** Connects to Mivo once, as real apps do at each start. */
export async function reachMivo(servers: readonly McpServer[]): Promise<void> {
  const client = await connect(servers, RUNTIME_SERVER);
  await client.close();
}

/** Calls a tool of one of the servers that the session was given. */
export async function callMcpTool(
  servers: readonly McpServer[],
  serverName: string,
  tool: string,
  input: Record<string, unknown>,
  signal: AbortSignal,
): Promise<CallResult> {
  const client = await connect(servers, serverName);
  try {
    const result = await client.callTool({ name: tool, arguments: input }, { signal });
    const text = result.content
      .map((block) => (block.type === "text" ? block.text : `[${block.type}]`))
      .join("\n");
    if (result.isError) throw new Error(text);
    return { content: [textContent(text)], output: result.structuredContent ?? text };
  } finally {
    await client.close();
  }
}

/** Calls one of the tools that a coworker has from Mivo. */
export function runtimeTool(turn: Turn, tool: string, input: Record<string, unknown>): Promise<CallResult> {
  const name = `mcp__${RUNTIME_SERVER}__${tool}`;
  return turn.call({ name, title: name, input }, "other", () =>
    callMcpTool(turn.mcpServers, RUNTIME_SERVER, tool, input, turn.signal),
  );
}
