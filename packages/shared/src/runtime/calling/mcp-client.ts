import {
  Client,
  StreamableHTTPClientTransport,
  type StreamableHTTPClientTransportOptions,
} from "@modelcontextprotocol/client";
import type { Connection } from "../../bridge/contract";
import { reportHandledError } from "../../report/handled";
import { untilAborted } from "../../values/until-aborted";
import { abortError } from "./call-failure";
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
