import type { IncomingMessage, ServerResponse } from "node:http";
import { COMPUTER_SERVER } from "@mivo/shared/tools/tables";
import type { JsonValue } from "@mivo/shared/values/json";
import { NodeStreamableHTTPServerTransport } from "@modelcontextprotocol/node";
import { type CallToolResult, type ListToolsResult, Server } from "@modelcontextprotocol/server";
import type { RuntimeContext } from "../context";
import { errorText } from "../runtime/log";
import { RUNTIME_VERSION } from "../version";

/** Where AI apps find the tools of the screen. */
export const SCREEN_PATH = "/computer/mcp";

/**
 * Serves the tools of the screen to a coworker's AI app. It passes them on itself, so that the way to the screen stands
 * in no AI app's settings. Each request is a conversation of its own: there is nothing to keep between two.
 */
export async function serveScreen(
  { computerUse, log }: Pick<RuntimeContext, "computerUse" | "log">,
  session: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  if (request.method !== "POST") {
    response.writeHead(405, { allow: "POST" }).end();
    return;
  }
  const server = new Server(
    { name: COMPUTER_SERVER, version: RUNTIME_VERSION },
    { capabilities: { tools: {} } },
  );
  server.setRequestHandler("tools/list", async () => {
    try {
      return (await computerUse.listTools()) as ListToolsResult;
    } catch (error) {
      log("warn", "The tools of the screen could not be listed", { error: errorText(error) });
      return { tools: [] };
    }
  });
  const gone = new AbortController();
  server.setRequestHandler("tools/call", async ({ params }, { mcpReq }) => {
    const signal = AbortSignal.any([mcpReq.signal, gone.signal]);
    const input = (params.arguments ?? {}) as JsonValue;
    return (await computerUse.callTool(session, params.name, input, signal)) as CallToolResult;
  });
  const transport = new NodeStreamableHTTPServerTransport({ sessionIdGenerator: undefined });
  response.once("close", () => {
    gone.abort();
    void server.close();
  });
  await server.connect(transport);
  await transport.handleRequest(request, response);
}
