import { LATEST_PROTOCOL_VERSION } from "@modelcontextprotocol/server";
import { RUNTIME_VERSION } from "../version";

const TIMEOUT_MS = 4000;

/** How the server of a connector answers: "refused" wants a sign-in or another key, "unknown" tells nothing. */
type AddressState = "open" | "refused" | "unreachable" | "unknown";

/** Greets the server at an address as an AI app would, and leaves again. */
export async function probeAddress(
  type: "http" | "sse",
  url: string,
  headers: Readonly<Record<string, string>> = {},
): Promise<AddressState> {
  const clientInfo = { name: "mivo", version: RUNTIME_VERSION };
  const params = { protocolVersion: LATEST_PROTOCOL_VERSION, capabilities: {}, clientInfo };
  const greeting = JSON.stringify({ jsonrpc: "2.0", id: 1, method: "initialize", params });
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  // Headers hold keys, which must not follow a redirection to another server.
  const redirect = "manual";
  try {
    const response =
      type === "sse"
        ? await fetch(url, { headers: { ...headers, accept: "text/event-stream" }, signal, redirect })
        : await fetch(url, {
            method: "POST",
            headers: {
              ...headers,
              accept: "application/json, text/event-stream",
              "content-type": "application/json",
            },
            body: greeting,
            signal,
            redirect,
          });
    await response.body?.cancel();
    const session = response.headers.get("mcp-session-id");
    if (session !== null) {
      const farewell = { ...headers, "mcp-session-id": session };
      fetch(url, { method: "DELETE", headers: farewell, signal, redirect }).then(
        (answer) => answer.body?.cancel(),
        () => {},
      );
    }
    if (response.status === 401 || response.status === 403) return "refused";
    return response.ok ? "open" : "unknown";
  } catch {
    return signal.aborted ? "unknown" : "unreachable";
  }
}
