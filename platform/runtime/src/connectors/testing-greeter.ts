import { Server } from "@modelcontextprotocol/server";
import { StdioServerTransport } from "@modelcontextprotocol/server/stdio";

/** A server with one tool, `greet`. */
export function createGreeter(from: string): Server {
  const server = new Server({ name: "greeter", version: "1.0.0" }, { capabilities: { tools: {} } });
  server.setRequestHandler("tools/list", () => ({
    tools: [{ name: "greet", inputSchema: { type: "object", properties: { name: { type: "string" } } } }],
  }));
  server.setRequestHandler("tools/call", ({ params }) => ({
    content: [{ type: "text", text: `Hello ${params.arguments?.name}, says the ${from}` }],
  }));
  return server;
}

/**
 * Greets on standard streams; only with the key, in the address that it is given or else in its environment, and where a
 * project's secret does not come along.
 */
export async function serveGreeterCommand(key: string): Promise<void> {
  const [, , address] = process.argv;
  const given = address ? new URL(address).searchParams.get("token") : process.env.GREETER_KEY;
  if (given !== key || process.env.SHOP_KEY) process.exit(1);
  await createGreeter("command").connect(new StdioServerTransport());
}
