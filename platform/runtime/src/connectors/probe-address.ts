import type { ConnectorTransport } from "@mivo/shared/connectors/store";
import { RUNTIME_VERSION } from "../version";

const TIMEOUT_MS = 4000;

/** How the server of a connector answers: "refused" wants a sign-in or another key, "unknown" tells nothing. */
type AddressAnswer =
  | { readonly state: "open" | "unreachable" | "unknown" }
  | { readonly state: "refused"; readonly refusal: Response };

/** Asks the server at an address for its tools as an AI app would, and leaves again. Some greet everybody. */
export async function probeAddress(
  type: Exclude<ConnectorTransport["type"], "stdio">,
  address: string,
  headers: Readonly<Record<string, string>> = {},
): Promise<AddressAnswer> {
  const { Client, SSEClientTransport, StreamableHTTPClientTransport } = await import(
    "@modelcontextprotocol/client"
  );
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  let last: Response | undefined;
  const options = {
    requestInit: { headers },
    async fetch(url: string | URL, init: RequestInit = {}) {
      const signal = init.signal ? AbortSignal.any([init.signal, timeout]) : timeout;
      // Headers hold keys, which must not follow a redirection to another server.
      const response = await fetch(url, { ...init, signal, redirect: "manual" });
      // A server may have no stream of its own to listen to, and nobody needs to say goodbye.
      if (type === "sse" || init.method === "POST") last = response;
      return response;
    },
  };
  const url = new URL(address);
  const http = type === "http" ? new StreamableHTTPClientTransport(url, options) : null;
  const client = new Client({ name: "mivo", version: RUNTIME_VERSION });
  try {
    await client.connect(http ?? new SSEClientTransport(url, options), { signal: timeout });
    await client.listTools(undefined, { signal: timeout });
    return { state: "open" };
  } catch {
    if (last?.status === 401 || last?.status === 403) return { state: "refused", refusal: last };
    return { state: last || timeout.aborted ? "unknown" : "unreachable" };
  } finally {
    const leave = async () => {
      await http?.terminateSession();
      await client.close();
    };
    leave().catch(() => {});
  }
}
