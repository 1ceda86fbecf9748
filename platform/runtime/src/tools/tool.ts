import type {
  CoworkerTool,
  RuntimeTool,
  ToolAnswer,
  ToolInput,
  ToolTraits,
} from "@mivo/shared/runtime/protocol/tools/define";
import type { z } from "zod";
import type { RuntimeContext } from "../context";

/** Who may call a tool: the application, only where it runs on this computer, or a coworker in its session. */
export type ToolAudience = "app" | "own_app" | "coworker";

export interface ToolCall {
  readonly context: RuntimeContext;
  /** Aborts when the caller gives up. */
  readonly signal: AbortSignal;
  readonly client: ToolClient;
}

export interface CoworkerCall extends ToolCall {
  /** The session of the coworker that calls. */
  readonly session: string;
}

/** The program at the other end of the connection over which a tool was called. */
interface ToolClient {
  notify(method: string, params: Record<string, unknown>): void;
  /** Aborts when the connection ends. */
  readonly gone: AbortSignal;
  /** Aborts as soon as it hears of nothing any more, as when a page is closed or the person signs out. */
  readonly left: AbortSignal;
}

/** What the Runtime does when a tool, or one action of it, is called. */
interface Handler<Input, Answer, Call> {
  readonly description: string;
  /** Gives the structured content of the answer; refuses with `refuse`. */
  run(input: Input, call: Call): Answer | Promise<Answer>;
}

interface AppHandler<Input, Answer> extends Handler<Input, Answer, ToolCall> {
  /** The application anywhere, where nothing else is said. */
  readonly audience?: "own_app";
}

type HandlersOf<Tools> = {
  readonly [Name in keyof Tools]: Tools[Name] extends CoworkerTool
    ? Handler<ToolInput<Tools[Name]>, ToolAnswer<Tools[Name]>, CoworkerCall>
    : Tools[Name] extends RuntimeTool
      ? AppHandler<ToolInput<Tools[Name]>, ToolAnswer<Tools[Name]>>
      : HandlersOf<Tools[Name]>;
};

/** A tool, or one action of it, as it is served. */
export interface Tool
  extends Handler<unknown, object, ToolCall & { readonly session: string | null }>,
    Pick<ToolTraits, "accountScope"> {
  readonly name: string;
  readonly action?: string;
  readonly audience: ToolAudience;
  readonly input: () => z.ZodObject;
}

/** Serves the tools of a subject: each needs a handler, and the table says what that takes and gives. */
export function serveTools<Tools extends object>(tools: Tools, handlers: HandlersOf<Tools>): readonly Tool[] {
  const served = (tool: RuntimeTool, handler: unknown): Tool => ({
    audience: "step" in tool ? "coworker" : "app",
    ...(handler as Omit<Tool, "audience">),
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
