import {
  Client,
  StreamableHTTPClientTransport,
  type StreamableHTTPClientTransportOptions,
} from "@modelcontextprotocol/client";
import { z } from "zod";
import type { Connection } from "../bridge/contract";
import { reportHandledError } from "../report/handled";
import { untilAborted } from "./call";
import { abortError, isOfflineError } from "./call-failure";
import type { ToolLister } from "./history-provenance";
import { runtimeBaseUrl } from "./socket-url";

const MCP_CLIENT_INFO = { name: "mivo", version: "0.0.0" };

/** The way to the Runtime's tools; every request carries the connection's token. */
export function createRuntimeTransport(
  { url, token }: Connection,
  options: Omit<StreamableHTTPClientTransportOptions, "requestInit"> = {},
): StreamableHTTPClientTransport {
  const requestInit = { headers: { authorization: `Bearer ${token}` } };
  return new StreamableHTTPClientTransport(new URL(`${runtimeBaseUrl(url)}/mcp`), {
    ...options,
    requestInit,
  });
}

/** A client that can always be closed: a failure of that is reported and goes no further. */
export function createMcpClient(): Client {
  const client = new Client(MCP_CLIENT_INFO);
  const close = client.close.bind(client);
  client.close = () => close().catch((error) => reportHandledError(error, { site: "runtime.connect" }));
  return client;
}

/** Connects the client, and leaves it closed when the signal aborts before that is done. */
export async function connectRuntimeClient(
  client: Client,
  transport: StreamableHTTPClientTransport,
  signal?: AbortSignal,
): Promise<void> {
  const close = () => void client.close();
  signal?.addEventListener("abort", close, { once: true });
  try {
    if (!signal?.aborted) await untilAborted(client.connect(transport), signal);
    if (signal?.aborted) {
      await client.close();
      throw abortError("The Runtime connection was cancelled");
    }
  } finally {
    signal?.removeEventListener("abort", close);
  }
}

/** Whether a request belongs to a session that the Runtime once opened for this client. */
export function hasMcpSession(request: { readonly headers?: unknown } | undefined): boolean {
  const headers = request?.headers;
  const has = typeof headers === "object" && headers !== null && "has" in headers ? headers.has : undefined;
  return typeof has === "function" && has.call(headers, "mcp-session-id") === true;
}

const ToolNamesSchema = z.object({ tools: z.array(z.object({ name: z.string() })) });

/** Whether the Runtime is too old to keep the application's records. False where that cannot be told. */
export async function runtimeLacksRecordTools(caller: ToolLister | null): Promise<boolean> {
  if (caller?.listTools === undefined) return false;
  try {
    const { tools } = ToolNamesSchema.parse(await caller.listTools());
    return tools.every(({ name }) => name !== "records_list");
  } catch (error) {
    const expected = isOfflineError(error) ? { expected: "offline" as const } : {};
    reportHandledError(error, { site: "runtime.record-tools", ...expected });
    return false;
  }
}
