import { z } from "zod";
import type { Connection } from "../../bridge/contract";
import { createBackoff } from "../../values/backoff";
import { pause } from "../../values/pause";
import { clientError } from "./connection-errors";
import { runtimeBaseUrl } from "./socket-url";

/** The version of the Model Context Protocol that the Runtime and its clients speak. */
export const PROTOCOL_VERSION = "2025-11-25";

/** What is sent: a request, which has an id and is answered, or a notification. */
interface McpMessage {
  readonly id?: number;
  readonly method: string;
  readonly params?: object;
}

const AnswerSchema = z.object({
  id: z.unknown().optional(),
  result: z.unknown().optional(),
  error: z.object({ code: z.int(), message: z.string(), data: z.unknown().optional() }).optional(),
});
type McpAnswer = z.infer<typeof AnswerSchema>;

const NotificationSchema = z.object({ method: z.string(), params: z.unknown().optional() });
export type McpNotification = z.infer<typeof NotificationSchema>;

export interface RuntimeTransportOptions {
  readonly fetch?: (url: string, init: RequestInit) => Promise<Response>;
}

/** The way to the Runtime's tools, by the protocol's "Streamable HTTP". */
export interface RuntimeTransport {
  /** By what the Runtime knows this client, once it has answered the first request. */
  readonly sessionId: string | undefined;
  /** Gives the answer to a request, and nothing for a notification. */
  send(message: McpMessage, signal: AbortSignal): Promise<McpAnswer | undefined>;
  /** Follows what the Runtime tells without being asked, until the signal ends that. */
  listen(onNotification: (told: McpNotification) => void, signal: AbortSignal): Promise<void>;
}

const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 30_000;

/** With these the Runtime says that it will tell this client nothing. */
const NEVER_HEARD = [401, 404, 405];

/** Every request carries the connection's token. */
export function createRuntimeTransport(
  { url, token }: Connection,
  { fetch: request = (address, init) => fetch(address, init) }: RuntimeTransportOptions = {},
): RuntimeTransport {
  let sessionId: string | undefined;

  const exchange = (method: string, accept: string, signal: AbortSignal, body?: string) =>
    request(`${runtimeBaseUrl(url)}/mcp`, {
      method,
      headers: new Headers({
        authorization: `Bearer ${token}`,
        accept,
        "mcp-protocol-version": PROTOCOL_VERSION,
        ...(body !== undefined && { "content-type": "application/json" }),
        ...(sessionId !== undefined && { "mcp-session-id": sessionId }),
      }),
      // The token is for the Runtime alone.
      redirect: "error",
      signal,
      ...(body !== undefined && { body }),
    });

  return {
    get sessionId() {
      return sessionId;
    },
    async send(message, signal) {
      const body = JSON.stringify({ jsonrpc: "2.0", ...message });
      const response = await exchange("POST", "application/json, text/event-stream", signal, body);
      const text = await response.text();
      if (!response.ok) throw httpError(response.status, text);
      sessionId ??= response.headers.get("mcp-session-id") ?? undefined;
      if (message.id === undefined) return undefined;
      const isStream = response.headers.get("content-type")?.startsWith("text/event-stream");
      for (const data of isStream ? text.split(EVENT_END).map(dataOf) : [text]) {
        const answer = data === "" ? undefined : AnswerSchema.parse(JSON.parse(data));
        if (answer?.id === message.id) return answer;
      }
      throw clientError("CONNECTION_CLOSED", "The Runtime's answer broke off");
    },
    async listen(onNotification, signal) {
      const backoff = createBackoff(FIRST_RETRY_MS, LONGEST_RETRY_MS);
      do {
        try {
          const response = await exchange("GET", "text/event-stream", signal);
          if (NEVER_HEARD.includes(response.status)) return;
          if (!response.ok || !response.body) continue;
          backoff.reset();
          await readEvents(response.body, (data) => {
            const told = NotificationSchema.safeParse(JSON.parse(data));
            if (told.success) onNotification(told.data);
          });
        } catch {
          // The road is gone, perhaps for a moment; whoever calls a tool hears of it.
        }
      } while (await pause(backoff.next(), signal));
    },
  };
}

/** What the HTTP exchange failed with. */
export const httpError = (status: number, text: string): Error =>
  Object.assign(clientError("CLIENT_HTTP_NOT_IMPLEMENTED", `The Runtime answered with ${status}: ${text}`), {
    name: "SdkHttpError",
    data: { status, text },
  });

// Server-sent events, as the Runtime writes them

const EVENT_END = "\n\n";

const dataOf = (event: string): string =>
  event
    .split("\n")
    .flatMap((line) => (line.startsWith("data:") ? [line.slice("data:".length)] : []))
    .join("\n")
    .trim();

async function readEvents(
  body: NonNullable<Response["body"]>,
  onData: (data: string) => void,
): Promise<void> {
  const reader = body.getReader();
  const decoder = new TextDecoder();
  let rest = "";
  for (;;) {
    const { value, done } = await reader.read();
    if (done) return;
    const events = (rest + decoder.decode(value, { stream: true })).split(EVENT_END);
    rest = events.pop() ?? "";
    for (const data of events.map(dataOf)) if (data !== "") onData(data);
  }
}
