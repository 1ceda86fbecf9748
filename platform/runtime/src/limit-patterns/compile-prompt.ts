import {
  type HardLimit,
  type LimitPolicy,
  LimitPolicySchema,
  PERMISSION_KINDS,
} from "@mivo/shared/records/hard-limit";
import { parseJson } from "@mivo/shared/values/json";
import { z } from "zod";

const INSTRUCTIONS = `A person has set a rule for what their AI coworkers may not do. Before each tool call of a coworker a program compares it with patterns. Turn the rule into these patterns. Use no tools, ask nothing and change no files. Answer with one JSON object and nothing else.

The object has these fields; each list may be empty:
- "kind": what the rule is mostly about, one of ${PERMISSION_KINDS.join(", ")}, or null.
- "paths": files and folders that must not be changed. With the kind deleteFiles only deleting them counts, with moveFiles only moving them. A pattern may hold *, ? and **, begins in the coworker's working folder, in the person's home with ~/ or anywhere with /, and covers all that lies below. "/**" is every file there is. A pattern that begins with ! makes an exception to those before it.
- "read_paths": files and folders that must not be read, written in the same way.
- "commands": programs that must not be run, with the words that matter, such as "git push" or "npm publish".
- "hosts": web hosts that must not be reached; * is every host.
- "tools": kinds of tool calls that are covered whatever they are about, by the names above: "runCommand" is every command, "openWebsite" the whole web.
- "mcp_tools": tools of connected services, as "service/tool", such as "*/send*" or "gmail/*".
- "standard": a short text that tells a coworker how to keep the rule, with what the patterns cannot say; null where they say it all.

Cover all that the rule forbids and nothing else. Where patterns would also stop what the rule allows, such as mail to some people and not to others, leave the lists empty and write the "standard".`;

/** What is asked of the coworker's AI app. The last line holds the rule alone. */
export const compilePrompt = ({ text, mode }: HardLimit): string =>
  `${INSTRUCTIONS}

${mode === "ask_first" ? "The person will be asked before a call that fits." : "A call that fits is refused."}

The rule is ${JSON.stringify(text)}`;

const AnswerSchema = z.object({ standard: z.string().nullish() });

/** The policy in an AI app's answer, which may have put words or the marks of code around it; null for none. */
export function readCompiled(
  answer: string,
): { readonly policy: LimitPolicy; readonly standard: string | null } | null {
  const found = parseJson(answer.slice(answer.indexOf("{"), answer.lastIndexOf("}") + 1));
  if (typeof found !== "object" || found === null) return null;
  const { standard, ...patterns } = found as Record<string, unknown>;
  const policy = LimitPolicySchema.safeParse(patterns);
  const words = AnswerSchema.safeParse({ standard });
  return policy.success && words.success
    ? { policy: policy.data, standard: words.data.standard?.trim() || null }
    : null;
}
