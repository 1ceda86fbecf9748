import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { parseJson } from "@mivo/shared/values/json";
import { z } from "zod";

// Real apps let others decide about their tool calls, each told in its own way whom to ask. So do the scripted ones.

export interface HookedCall {
  readonly tool_use_id: string;
  readonly tool_name: string;
  readonly tool_input: unknown;
  readonly cwd: string;
}

/** Gives the reason why a call may not run; null lets it. */
export type AskHook = (call: HookedCall) => Promise<string | null>;

interface Told {
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly args: readonly string[];
  /** What came with the conversation. */
  readonly meta: unknown;
}

const AnswerSchema = z.object({
  hookSpecificOutput: z
    .object({ permissionDecision: z.string().optional(), permissionDecisionReason: z.string().optional() })
    .optional(),
});

function reasonIn(answer: unknown): string | null {
  const said = AnswerSchema.parse(answer).hookSpecificOutput;
  return said?.permissionDecision === "deny" ? (said.permissionDecisionReason ?? "") : null;
}

const byAddress =
  (url: string): AskHook =>
  async (call) => {
    const body = JSON.stringify({ hook_event_name: "PreToolUse", ...call });
    const reply = await fetch(url, { method: "POST", body });
    return reply.ok ? reasonIn(await reply.json()) : "The hook failed";
  };

const byCommand =
  (command: string): AskHook =>
  async (call) => {
    const child = spawn(command, { shell: true, stdio: ["pipe", "pipe", "ignore"] });
    child.stdin.on("error", () => {}).end(JSON.stringify(call));
    const ended = new Promise((resolve) => child.once("exit", resolve));
    const said = await text(child.stdout);
    return (await ended) === 0 ? reasonIn(parseJson(said || "{}")) : "The hook failed";
  };

const hooks = <Hook extends z.ZodType>(hook: Hook) =>
  z.object({ PreToolUse: z.array(z.object({ hooks: z.array(hook) })).min(1) });

const ClaudeSchema = z.object({
  claudeCode: z.object({
    options: z.object({ settings: z.object({ hooks: hooks(z.object({ url: z.string() })) }) }),
  }),
});
const CodexSchema = z.object({ hooks: hooks(z.object({ command: z.string() })) });
const CopilotSchema = z.object({
  hooks: z.object({ PreToolUse: z.array(z.object({ bash: z.string() })).min(1) }),
});
const OpenCodeSchema = z.object({ plugin: z.array(z.string()).min(1) });
type Plugin = (about: { directory: string }) => Promise<{
  "tool.execute.before"(call: object, given: { args: unknown }): Promise<void>;
}>;

const FINDERS: Partial<Readonly<Record<EngineId, (told: Told) => AskHook | null>>> = {
  claude({ meta }) {
    const url =
      ClaudeSchema.safeParse(meta).data?.claudeCode.options.settings.hooks.PreToolUse[0]?.hooks[0]?.url;
    return url === undefined ? null : byAddress(url);
  },
  codex({ env }) {
    const config = CodexSchema.safeParse(parseJson(env.CODEX_CONFIG ?? ""));
    const command = config.data?.hooks.PreToolUse[0]?.hooks[0]?.command;
    return command === undefined ? null : byCommand(command);
  },
  copilot({ args }) {
    const folder = args[args.indexOf("--plugin-dir") + 1];
    if (!args.includes("--plugin-dir") || folder === undefined) return null;
    const config = CopilotSchema.parse(JSON.parse(readFileSync(join(folder, "hooks.json"), "utf8")));
    return byCommand(config.hooks.PreToolUse[0]?.bash ?? "exit 2");
  },
  opencode({ env }) {
    const config = OpenCodeSchema.safeParse(parseJson(env.OPENCODE_CONFIG_CONTENT ?? ""));
    const plugin = config.data?.plugin[0];
    if (plugin === undefined) return null;
    return async ({ tool_use_id: callID, tool_name: tool, tool_input: args, cwd: directory }) => {
      const [start] = Object.values((await import(plugin)) as Record<string, Plugin>);
      const before = (await start?.({ directory }))?.["tool.execute.before"];
      return before
        ? before({ tool, callID }, { args }).then(
            () => null,
            (error) => String(error.message),
          )
        : null;
    };
  },
};

/** Whom the app was told to ask before each of its tool calls; null for nobody. */
export const findHook = (app: EngineId, told: Told): AskHook | null => FINDERS[app]?.(told) ?? null;
