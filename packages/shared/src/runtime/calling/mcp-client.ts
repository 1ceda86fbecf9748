import { z } from "zod";
import { untilAborted } from "../../values/until-aborted";
import { abortError } from "./call-failure";
import { clientError, protocolError } from "./connection-errors";
import { type McpNotification, PROTOCOL_VERSION, type RuntimeTransport } from "./mcp-transport";

// What Mivo needs of a client of the Model Context Protocol to talk to its own Runtime. A library's whole client, with
// the schemas of all that others may say, would be a tenth of the page's code, and be loaded before anything is shown.

const MCP_CLIENT_INFO = { name: "mivo", version: "0.0.0" };

/** How long an answer may take where the call says nothing of that. */
export const DEFAULT_REQUEST_TIMEOUT_MSEC = 60_000;

const InitializeResultSchema = z.object({ serverInfo: z.object({ version: z.string() }) });

const ToolResultSchema = z.looseObject({
  isError: z.boolean().optional(),
  structuredContent: z.unknown().optional(),
});
type McpToolResult = z.infer<typeof ToolResultSchema>;

interface McpRequestOptions {
  readonly signal?: AbortSignal;
  /** Milliseconds until the request counts as failed. */
  readonly timeout?: number;
}

/** The request that carried a tool's call. The Runtime logs it by both. */
interface SentCall {
  readonly id: number;
  readonly sessionId: string | undefined;
}

export interface McpClient {
  /** Told once, when the client is closed. */
  onclose?: () => void;
  /** The Runtime's version, once the client is connected. */
  version(): string | undefined;
  connect(transport: RuntimeTransport): Promise<void>;
  /** Fails with the Runtime's refusal, or with an error of the client's own. */
  callTool(name: string, args: object, options?: McpRequestOptions): Promise<McpToolResult>;
  /** The request that carried exactly this arguments object. */
  sentCall(args: object): SentCall | undefined;
  listTools(): Promise<unknown>;
  /** Ends every request that is on its way. */
  close(): void;
}

/** `onNotification` hears what the Runtime tells without being asked. */
export function createMcpClient(onNotification: (told: McpNotification) => void = () => {}): McpClient {
  const sentCalls = new WeakMap<object, SentCall>();
  const running = new Set<AbortController>();
  const listening = new AbortController();
  let transport: RuntimeTransport | undefined;
  let version: string | undefined;
  let nextId = 0;

  async function request(
    method: string,
    params: object,
    { signal, timeout = DEFAULT_REQUEST_TIMEOUT_MSEC }: McpRequestOptions = {},
    id = nextId++,
  ): Promise<unknown> {
    if (!transport) throw clientError("NOT_CONNECTED", "Not connected");
    signal?.throwIfAborted();
    const ending = new AbortController();
    const stop = () => ending.abort(signal?.reason);
    const timer = setTimeout(
      () => ending.abort(clientError("REQUEST_TIMEOUT", "Request timed out")),
      timeout,
    );
    running.add(ending);
    signal?.addEventListener("abort", stop);
    try {
      const answer = await untilAborted(transport.send({ id, method, params }, ending.signal), ending.signal);
      ending.signal.throwIfAborted();
      if (answer?.error) throw protocolError(answer.error.message, answer.error.data, answer.error.code);
      return answer?.result;
    } catch (error) {
      if (!ending.signal.aborted) throw error;
      // The Runtime may still be at it.
      notify("notifications/cancelled", { requestId: id, reason: String(ending.signal.reason) });
      throw ending.signal.reason;
    } finally {
      running.delete(ending);
      clearTimeout(timer);
      signal?.removeEventListener("abort", stop);
    }
  }

  /** Nothing depends on whether it arrives. */
  const notify = (method: string, params?: object) =>
    void transport?.send({ method, ...(params && { params }) }, listening.signal).catch(() => {});

  const client: McpClient = {
    version: () => version,
    async connect(next) {
      transport = next;
      const clientInfo = MCP_CLIENT_INFO;
      const params = { protocolVersion: PROTOCOL_VERSION, capabilities: {}, clientInfo };
      version = InitializeResultSchema.parse(await request("initialize", params)).serverInfo.version;
      notify("notifications/initialized");
      void next.listen(onNotification, listening.signal);
    },
    async callTool(name, args, options) {
      const id = nextId++;
      sentCalls.set(args, { id, sessionId: transport?.sessionId });
      return ToolResultSchema.parse(await request("tools/call", { name, arguments: args }, options, id));
    },
    sentCall: (args) => sentCalls.get(args),
    listTools: () => request("tools/list", {}),
    close() {
      if (!transport) return;
      transport = undefined;
      listening.abort();
      for (const ending of running) ending.abort(clientError("CONNECTION_CLOSED", "Connection closed"));
      client.onclose?.();
    },
  };
  return client;
}

/** Connects the client, and leaves it closed when the signal aborts before that is done. */
export async function connectRuntimeClient(
  client: McpClient,
  transport: RuntimeTransport,
  signal?: AbortSignal,
): Promise<void> {
  const close = () => client.close();
  signal?.addEventListener("abort", close, { once: true });
  try {
    if (!signal?.aborted) await untilAborted(client.connect(transport), signal);
    if (signal?.aborted) {
      client.close();
      throw abortError("The Runtime connection was cancelled");
    }
  } finally {
    signal?.removeEventListener("abort", close);
  }
}
