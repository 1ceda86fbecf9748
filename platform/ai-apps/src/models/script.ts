import { setTimeout as sleep } from "node:timers/promises";
import { handOffOf } from "../hand-off";
import { limitPatterns } from "../limit-rules";

// What the scripted model answers, whichever way it was asked.

/** What a request comes down to. */
export interface Asked {
  /** The last message, or what the last tool gave back. */
  readonly said: string;
  readonly isToolResult: boolean;
  /** Whether the AI app has this tool for the model. */
  has(tool: string): boolean;
}

export type Answer =
  | { readonly text: string; readonly isSlow: boolean }
  | { readonly tool: string; readonly input: string }
  | { readonly status: number; readonly message: string };

const FAULTS: Readonly<Record<string, string>> = {
  401: "The sign-in is not valid any more.",
  402: "The usage limit of this plan is reached.",
  429: "The usage limit of this plan is reached for now.",
};

/** `tool <name> {…}` calls a tool, `fail [<status>]` fails, `slow` writes for a minute, all else is repeated. */
export function answerTo({ said, isToolResult, has }: Asked): Answer {
  if (isToolResult) return { text: `The tool answered: ${said.slice(0, 500)}`, isSlow: false };
  // Before it may stand the coworker's instructions, and messages that got no answer.
  const line = said.slice(said.lastIndexOf("\n") + 1);
  const [, tool, input = ""] = line.match(/^"?tool (\S+) (\{.*\})/) ?? [];
  if (tool !== undefined && has(tool)) return { tool, input };
  const [failed, status] = line.match(/^"?fail\b *(\d*)/) ?? [];
  if (failed)
    return { status: Number(status || 400), message: FAULTS[status ?? ""] ?? "The model was asked to fail." };
  const [, rule] = line.match(/^The rule is (".*")/) ?? [];
  if (rule !== undefined) return { text: limitPatterns(JSON.parse(rule)), isSlow: false };
  const [, chat] = line.match(/^The chat is (\[.*\])/) ?? [];
  if (chat !== undefined) return { text: handOffOf(chat), isSlow: false };
  return { text: `You said: ${line}`, isSlow: /^"?slow\b/.test(line) };
}

const SLOW_SECONDS = 60;

/** A text as a model writes it, until nobody reads it any more. */
export async function* written(
  { text, isSlow }: Extract<Answer, { text: string }>,
  isRead: () => boolean,
): AsyncGenerator<string> {
  yield* text.match(/\S+\s*|\s+/g) ?? [];
  for (let second = 1; isSlow && second <= SLOW_SECONDS && isRead(); second += 1) {
    await sleep(1000);
    yield ` ${second}`;
  }
}

/** The end of the usage limit that `fail 429` stands for, in seconds since the epoch. */
export const limitEnd = () => Math.floor(Date.now() / 1000) + 300;

export const TOKENS = { in: 12, out: 6 };
