import { z } from "zod";

// What a scripted model writes when a chat moves to another AI app: who said what, and what is still to be done.

const ChatSchema = z.array(
  z
    .object({
      person: z.string(),
      teammate: z.string(),
      mivo: z.string(),
      coworker: z.string(),
      file: z.string(),
      handed_off_before: z.string(),
    })
    .partial(),
);

/** A hand-off has room for so much of a long chat: the latest of it. */
const MOST_LINES = 50;
const LONGEST_LINE = 200;
const LONGEST_EARLIER = 10_000;

const list = (title: string, lines: readonly (string | undefined)[]): readonly string[] => {
  const items = lines.flatMap((line) =>
    line === undefined ? [] : `- ${line.trim().replace(/\s+/g, " ").slice(0, LONGEST_LINE)}`,
  );
  return items.length > 0 ? [`## ${title}\n\n${items.slice(-MOST_LINES).join("\n")}`] : [];
};

/** The answer to the Runtime's question for a hand-off; `chat` is the JSON text that came with it. */
export function handOffOf(chat: string): string {
  const said = ChatSchema.parse(JSON.parse(chat));
  const last = said.findLast(({ person, coworker }) => person !== undefined || coworker !== undefined);
  return [
    ...said.flatMap(({ handed_off_before: earlier }) =>
      earlier === undefined ? [] : [earlier.slice(0, LONGEST_EARLIER)],
    ),
    ...list(
      "What was asked",
      said.map(({ person, teammate, mivo }) => person ?? teammate ?? mivo),
    ),
    ...list(
      "What was answered",
      said.map(({ coworker }) => coworker),
    ),
    ...list(
      "Files that changed",
      said.map(({ file }) => file),
    ),
    ...list("Not finished", [last?.person]),
  ].join("\n\n");
}
