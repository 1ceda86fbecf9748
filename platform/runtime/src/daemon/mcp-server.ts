import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { correlationIdOf } from "@mivo/shared/report/call-diagnostics";
import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import { RUNTIME_ERROR_CODES, type RuntimeErrorCode } from "@mivo/shared/runtime/protocol/error-codes";
import { NodeStreamableHTTPServerTransport } from "@modelcontextprotocol/node";
import { type Tool as McpTool, ProtocolError, Server } from "@modelcontextprotocol/server";
import type { RuntimeContext } from "../context";
import { Refusal } from "../refusal";
import type { Caller } from "../runtime/access";
import { errorText } from "../runtime/log";
import { exhaustedResource } from "../store/exhausted-resource";
import { describeTools } from "../tools/describe";
import type { Tool, ToolAudience } from "../tools/tool";
import { RUNTIME_VERSION } from "../version";

/** The largest request: a file of 4 MiB in Base64 and what goes with it. */
const MAX_REQUEST_BYTES = 8 * 1024 * 1024;
/** A client that went away without a word is forgotten after this time. */
const IDLE_SESSION_MS = 60 * 60_000;
/** A call that takes longer leaves a line in the log, by which a report of a time-out finds out where it hung. */
const SLOW_CALL_MS = 10_000;

type ToolArguments = Readonly<Record<string, unknown>>;

interface McpSession {
  readonly caller: Caller;
  readonly server: Server;
  readonly transport: NodeStreamableHTTPServerTransport;
  readonly gone: AbortController;
  /** Aborts when the request ends by which the client hears of news. */
  listening: AbortController;
  openRequests: number;
  lastUsedAt: number;
}

export interface McpServer {
  handle(request: IncomingMessage, response: ServerResponse, caller: Caller): Promise<void>;
  close(): Promise<void>;
}

const AUDIENCES = {
  own_app: ["app", "own_app"],
  app: ["app"],
  coworker: ["coworker"],
} as const satisfies Record<string, readonly ToolAudience[]>;

function kindOf({ session, isElsewhere }: Caller): keyof typeof AUDIENCES {
  if (session !== null) return "coworker";
  return isElsewhere ? "app" : "own_app";
}

const isSame = (one: Caller, other: Caller) =>
  one.session === other.session && one.isElsewhere === other.isElsewhere;

/** Serves the tools over MCP; each client has a session of its own. */
export function createMcpServer(context: RuntimeContext, tools: readonly Tool[]): McpServer {
  const sessions = new Map<string, McpSession>();
  const offeredTo = (caller: Caller) => {
    const audiences: readonly ToolAudience[] = AUDIENCES[kindOf(caller)];
    return tools.filter(({ audience }) => audiences.includes(audience));
  };
  /** Made when first asked for: most clients never list the tools. */
  const listings = new Map<string, readonly McpTool[]>();
  function listingFor(caller: Caller): readonly McpTool[] {
    const kind = kindOf(caller);
    const listing = listings.get(kind) ?? describeTools(offeredTo(caller));
    listings.set(kind, listing);
    return listing;
  }

  async function runTool(
    name: string,
    args: ToolArguments,
    session: McpSession,
    signal: AbortSignal,
  ): Promise<{ content: { type: "text"; text: string }[]; structuredContent: Record<string, unknown> }> {
    const { caller, server, gone } = session;
    // What a coworker left running must not go on in its name.
    const state = caller.session === null ? undefined : context.sessions.status(caller.session)?.state;
    if (state && !isOpenSessionState(state))
      throw toProtocolError(new Refusal("invalid_state", "The session has ended", { state }));
    const offered = offeredTo(caller).filter((tool) => tool.name === name);
    if (offered.length === 0) {
      throw new ProtocolError(RUNTIME_ERROR_CODES.invalid_params, `Unknown tool: ${name}`);
    }
    const tool = offered.find(({ action }) => action === undefined || action === args.action);
    if (!tool) throw toProtocolError(new Refusal("invalid_params", "action: Unknown", { field: "action" }));
    // Before anything else is read of the call, so that no tool can forget to ask.
    const refusal = caller.session === null ? context.ownership.refusalOf(args) : null;
    if (refusal) throw toProtocolError(refusal);
    const input = tool.input().safeParse(args);
    if (!input.success) {
      const issues = input.error.issues.map(({ path, message }) => ({ path, message }));
      const [first] = issues;
      const message = `${first?.path.join(".") || "arguments"}: ${first?.message}`;
      throw toProtocolError(new Refusal("invalid_params", message, { issues }));
    }
    const given = caller.session === null ? forAccount(context, tool, input.data) : input.data;
    const client = {
      notify: (method: string, params: Record<string, unknown>) => {
        server.notification({ method, params }).catch(() => {});
      },
      gone: gone.signal,
      left: session.listening.signal,
    };
    try {
      const result = await tool.run(given, { context, session: caller.session, signal, client });
      return {
        // The application reads the structured content alone; AI apps show their models the text.
        content: caller.session === null ? [] : [{ type: "text", text: JSON.stringify(result) }],
        structuredContent: result as Record<string, unknown>,
      };
    } catch (error) {
      if (!(error instanceof Refusal)) {
        context.log("error", "A tool failed", { tool: name, error: errorText(error) });
      }
      throw toProtocolError(error);
    }
  }

  function createSession(caller: Caller): McpSession {
    const server = new Server(
      { name: "mivo", version: RUNTIME_VERSION },
      { capabilities: { tools: { listChanged: true } } },
    );
    const transport = new NodeStreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      maxRequestBodySize: MAX_REQUEST_BYTES,
      onsessioninitialized(id) {
        sessions.set(id, session);
        if (caller.session !== null) context.sessions.noteTools(caller.session);
      },
    });
    const gone = new AbortController();
    const session: McpSession = {
      caller,
      server,
      transport,
      gone,
      listening: gone,
      openRequests: 0,
      lastUsedAt: context.now(),
    };
    server.setRequestHandler("tools/list", () => ({
      tools: [...listingFor(caller)],
    }));
    server.setRequestHandler("tools/call", async ({ params }, { mcpReq }) => {
      const stopWatching = watchSlowCall(context, params.name, [transport.sessionId, mcpReq.id]);
      try {
        const signal = AbortSignal.any([mcpReq.signal, gone.signal]);
        return await runTool(params.name, params.arguments ?? {}, session, signal);
      } finally {
        stopWatching();
      }
    });
    server.onclose = () => {
      if (transport.sessionId !== undefined) sessions.delete(transport.sessionId);
      gone.abort();
    };
    return session;
  }

  const stopListening = context.notices.subscribe((notice) => {
    if (notice.type !== "tools") return;
    for (const { server } of sessions.values()) server.sendToolListChanged().catch(() => {});
  });
  const sweep = setInterval(() => {
    for (const session of sessions.values()) {
      const idle = session.openRequests === 0 && context.now() - session.lastUsedAt > IDLE_SESSION_MS;
      if (idle) void session.server.close();
    }
  }, IDLE_SESSION_MS / 6);
  sweep.unref();

  return {
    async handle(request, response, caller) {
      const id = request.headers["mcp-session-id"];
      const known = typeof id === "string" ? sessions.get(id) : undefined;
      if (id !== undefined && !(known && isSame(known.caller, caller))) {
        const error = { code: -32_001, message: "Session not found" };
        response.writeHead(404, { "content-type": "application/json" });
        response.end(JSON.stringify({ jsonrpc: "2.0", error, id: null }));
        return;
      }
      const session = known ?? createSession(caller);
      if (!known) await session.server.connect(session.transport);
      session.openRequests += 1;
      const listening = new AbortController();
      if (request.method === "GET") session.listening = listening;
      response.once("close", () => {
        listening.abort();
        session.openRequests -= 1;
        session.lastUsedAt = context.now();
      });
      await session.transport.handleRequest(request, response);
    },
    async close() {
      stopListening();
      clearInterval(sweep);
      await Promise.all([...sessions.values()].map(({ server }) => server.close()));
    },
  };
}

/** A call without a word on it is made for who uses this computer now. */
function forAccount(
  { ownership }: RuntimeContext,
  { accountScope }: Tool,
  args: ToolArguments,
): ToolArguments {
  const isForSession = accountScope === "start" && args.session_id !== undefined;
  const app_scope = ownership.scope();
  if (!accountScope || accountScope === "selection" || isForSession || app_scope === undefined) return args;
  return { ...args, app_scope };
}

function toProtocolError(error: unknown): ProtocolError {
  const { code, message, details } = error instanceof Refusal ? error : refusalOf(error);
  const data = { code, message, ...(details === undefined ? {} : { details }) };
  return new ProtocolError(errorNumber(code), message, data);
}

function refusalOf(error: unknown): Refusal {
  const resource = exhaustedResource(error);
  if (resource === null) return new Refusal("internal_error", "The Runtime failed");
  const message = resource === "disk" ? "The disk is full" : "There is not enough memory";
  return new Refusal("out_of_resources", message, { resource });
}

function errorNumber(code: RuntimeErrorCode): number {
  return code in RUNTIME_ERROR_CODES
    ? RUNTIME_ERROR_CODES[code as keyof typeof RUNTIME_ERROR_CODES]
    : RUNTIME_ERROR_CODES.internal_error;
}

const STAGE_MESSAGES: Readonly<Record<string, string>> = {
  records_get: "MCP record read stage",
  schedule_check: "MCP schedule check stage",
};

function watchSlowCall(
  { log, now }: RuntimeContext,
  tool: string,
  [session, request]: readonly [session: string | undefined, request: string | number],
): () => void {
  const startedAt = now();
  const timer = setTimeout(async () => {
    const elapsed_ms = now() - startedAt;
    const correlation_id = await correlationIdOf(session, request);
    const stage = STAGE_MESSAGES[tool];
    if (stage) log("warn", stage, { correlation_id, stage: "handler", elapsed_ms });
    const stages = { received_ms: 0, queued_at_ms: 0, handler_start_ms: 0 };
    log("info", "MCP slow request stages", { correlation_id, tool, ...stages });
  }, SLOW_CALL_MS);
  timer.unref();
  return () => clearTimeout(timer);
}
