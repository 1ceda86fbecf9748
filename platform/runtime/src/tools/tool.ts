import type { z } from "zod";
import type { RuntimeContext } from "../context";

/** Who may call a tool: the application, a coworker in its session, or both. */
export type ToolAudience = "app" | "coworker" | "everyone";

export interface ToolCall {
  readonly context: RuntimeContext;
  /** The session of the coworker that calls; null when the application does. */
  readonly session: string | null;
  /** Aborts when the caller gives up. */
  readonly signal: AbortSignal;
  readonly client: ToolClient;
}

/** The program at the other end of the connection over which a tool was called. */
export interface ToolClient {
  notify(method: string, params: Record<string, unknown>): void;
  /** Aborts when the connection ends. */
  readonly gone: AbortSignal;
}

export interface Tool<Input extends z.ZodObject = z.ZodObject> {
  readonly name: string;
  readonly description: string;
  readonly audience: ToolAudience;
  readonly input: Input;
  /** Gives the structured content of the answer; refuses with `refuse`. */
  run(input: z.infer<Input>, call: ToolCall): object | Promise<object>;
}

/** Keeps the input's type between the schema and `run`. */
export function defineTool<Input extends z.ZodObject>(tool: Tool<Input>): Tool {
  return tool as unknown as Tool;
}
