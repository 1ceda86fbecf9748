import type { RuntimeTool, ToolAnswer, ToolInput } from "@mivo/shared/runtime/protocol/tools/define";
import type { z } from "zod";
import type { RuntimeContext } from "../context";

/** Who may call a tool: the application, only where it runs on this computer, a coworker in its session, or everyone. */
export type ToolAudience = "app" | "own_app" | "coworker" | "everyone";

export interface ToolCall {
  readonly context: RuntimeContext;
  /** The session of the coworker that calls; null when the application does. */
  readonly session: string | null;
  /** Aborts when the caller gives up. */
  readonly signal: AbortSignal;
  readonly client: ToolClient;
}

/** The program at the other end of the connection over which a tool was called. */
interface ToolClient {
  notify(method: string, params: Record<string, unknown>): void;
  /** Aborts when the connection ends. */
  readonly gone: AbortSignal;
}

/** What the Runtime does when a tool, or one action of it, is called. */
interface Handler<Input, Answer> {
  readonly description: string;
  /** The application alone, where nothing else is said. */
  readonly audience?: ToolAudience;
  /** Gives the structured content of the answer; refuses with `refuse`. */
  run(input: Input, call: ToolCall): Answer | Promise<Answer>;
}

type HandlersOf<Tools> = {
  readonly [Name in keyof Tools]: Tools[Name] extends RuntimeTool
    ? Handler<ToolInput<Tools[Name]>, ToolAnswer<Tools[Name]>>
    : HandlersOf<Tools[Name]>;
};

/** A tool, or one action of it, as it is served. */
export interface Tool extends Handler<unknown, object> {
  readonly name: string;
  readonly action?: string;
  readonly audience: ToolAudience;
  readonly input: () => z.ZodObject;
}

/** Serves the tools of a subject: each needs a handler, and the table says what that takes and gives. */
export function serveTools<Tools extends object>(tools: Tools, handlers: HandlersOf<Tools>): readonly Tool[] {
  const served = (tool: RuntimeTool, handler: unknown): Tool => ({
    audience: "app",
    ...(handler as Handler<unknown, object>),
    ...tool,
  });
  return Object.entries(tools).flatMap(([name, tool]) => {
    const own = handlers[name as keyof Tools];
    if (isTool(tool)) return [served(tool, own)];
    const byAction = own as Readonly<Record<string, unknown>>;
    return Object.entries<RuntimeTool>(tool).map(([action, one]) => served(one, byAction[action]));
  });
}

const isTool = (tool: object): tool is RuntimeTool => "output" in tool && typeof tool.output === "function";
