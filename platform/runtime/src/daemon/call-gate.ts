import { parseJson } from "@mivo/shared/values/json";
import { z } from "zod";
import type { RuntimeContext } from "../context";

/** The addresses under which AI apps ask, with a token of its own for each session behind it. */
export const GATE_PATH = "/calls/";

/** What the apps' hooks tell of a call. Claude Code runs the commands in a skill's text without a tool. */
const HookSchema = z
  .object({
    hook_event_name: z.string().default("PreToolUse"),
    tool_use_id: z.string().nullish(),
    conversation: z.string().optional(),
    tool_name: z.string().nullish(),
    tool_input: z.unknown(),
    command: z.string().nullish(),
    cwd: z.string().min(1),
  })
  .refine(({ tool_name, command }) => Boolean(tool_name ?? command));

/** What Claude Code tells before it follows a command that the person wrote, such as "/greet". */
const CommandSchema = z.object({
  hook_event_name: z.literal("UserPromptExpansion"),
  command_name: z.string(),
  command_source: z.string().nullish(),
});

/** What stands in a program's place asks like this before it runs it. */
const ProgramSchema = z.object({ program: z.array(z.string()).min(1), cwd: z.string().min(1) });

/** Answers a hook. Silence lets the call go on, to what the app itself wants to ask about it. */
export async function answerHook(
  { sessions }: Pick<RuntimeContext, "sessions">,
  session: string,
  body: unknown,
): Promise<object> {
  const program = ProgramSchema.safeParse(body).data;
  if (program) return { reason: await sessions.checkProgram(session, program.program, program.cwd) };
  const command = CommandSchema.safeParse(body).data;
  if (command) {
    const isOfFolder = command.command_source === "projectSettings";
    const reason = isOfFolder ? await sessions.checkCommand(session, command.command_name) : null;
    return reason === null ? {} : { decision: "block", reason };
  }
  const hooked = HookSchema.parse(body);
  const { hook_event_name, tool_use_id, conversation, tool_name, tool_input, command: line, cwd } = hooked;
  const reason = await sessions.checkCall(session, {
    id: tool_use_id ?? null,
    conversation,
    tool: tool_name ?? "Bash",
    // Copilot tells the input as text.
    input: tool_name ? read(tool_input) : { command: line },
    cwd,
    isStarting: hook_event_name === "ShellStart",
  });
  if (reason === null) return {};
  const denied = { permissionDecision: "deny", permissionDecisionReason: reason };
  return { hookSpecificOutput: { hookEventName: hook_event_name, ...denied } };
}

function read(input: unknown): unknown {
  if (typeof input !== "string" || !input.startsWith("{")) return input;
  return parseJson(input) ?? input;
}
