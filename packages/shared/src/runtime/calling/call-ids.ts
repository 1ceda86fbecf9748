import type { Client, Transport } from "@modelcontextprotocol/client";

// Which request carried which call. The Runtime logs requests by their id; the arguments object of a call is what
// its report still has in hand.

interface SentCall {
  readonly id: number;
  /** The session of the connection at that time. */
  readonly sessionId: string | undefined;
}

const sentCalls = new WeakMap<object, SentCall>();
const trackedTransports = new WeakSet<Transport>();

/** Remembers the request of each tool call that the client sends from now on. */
export function trackToolCallIds({ transport }: Client): void {
  if (transport === undefined || trackedTransports.has(transport)) return;
  trackedTransports.add(transport);
  const send = transport.send.bind(transport);
  transport.send = (message, options) => {
    if ("method" in message && message.method === "tools/call" && "id" in message) {
      const args = message.params?.arguments;
      if (typeof message.id === "number" && typeof args === "object" && args !== null)
        sentCalls.set(args, { id: message.id, sessionId: transport.sessionId });
    }
    return send(message, options);
  };
}

/** The request that carried exactly this arguments object. */
export const sentCallOf = (args: object): SentCall | undefined => sentCalls.get(args);
