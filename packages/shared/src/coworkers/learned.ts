import { z } from "zod";
import { structurallyEqual } from "../values/equality";
import { parseJson } from "../values/json";

// What coworkers learn from their work: the file in which each keeps a list of it, and the sessions that write there.

export const LEARNED_FILE = "learned.json";

export const LEARNED_KINDS = ["habit", "standard", "task"] as const;
export type LearnedKind = (typeof LEARNED_KINDS)[number];

export const LearnedChangeSchema = z.object({
  /** "habit": how the coworker works. "standard": a rule that the person stated. "task": an updated trained task. */
  kind: z.enum(LEARNED_KINDS),
  text: z.string().trim().min(1),
  source: z.string().regex(/^(?:chat|scheduled):\S+$/),
  at: z.iso.datetime({ offset: true }),
  /** The folder of the task's skill. */
  task: z
    .unknown()
    .default(null)
    .transform((task) => (typeof task === "string" && task.trim()) || null),
});
export type LearnedChange = z.infer<typeof LearnedChangeSchema>;

const LearnedFileSchema = z.object({ changes: z.array(z.unknown()) });

/** Null: the text is no list. */
const changesIn = (text: string | null): readonly unknown[] | null =>
  LearnedFileSchema.safeParse(text === null ? null : parseJson(text)).data?.changes ?? null;

/** Reads the file. Coworkers write it themselves, so whatever is no change is left out. */
export const parseLearnedChanges = (text: string | null): readonly LearnedChange[] =>
  (changesIn(text) ?? []).flatMap((change) => LearnedChangeSchema.safeParse(change).data ?? []);

/**
 * The file after a coworker has learned from some work, whose source and time count for all that is new in it. A slip must
 * not hide what stood there before.
 */
export function settledChanges(
  text: string | null,
  before: string | null,
  work: Pick<LearnedChange, "source" | "at">,
): string | null {
  const [changes, known] = [changesIn(text), changesIn(before) ?? []];
  if (!changes) return before ?? text;
  const isNew = (change: unknown) => !known.some((earlier) => structurallyEqual(earlier, change));
  const settled = changes.map((change) =>
    change instanceof Object && isNew(change) ? { ...change, ...work } : change,
  );
  return structurallyEqual(settled, changes) ? text : `${JSON.stringify({ changes: settled }, null, 2)}\n`;
}

/** Names the work that a coworker learned from. */
export const chatSource = (chatId: string): string => `chat:${chatId}`;
export const scheduledSource = (chatId: string): string => `scheduled:${chatId}`;
export const isScheduledSource = (source: string): boolean => source.startsWith("scheduled:");

/** The message with which a session begins that learns from a chat. */
export const reviewPrompt = (chatId: string): string =>
  `Review the work in the Runtime session ${chatId} and update your files.`;
