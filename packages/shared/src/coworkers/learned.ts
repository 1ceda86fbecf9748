import { z } from "zod";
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

/** Reads the file. Coworkers write it themselves, so whatever is no change is left out. */
export function parseLearnedChanges(text: string | null): readonly LearnedChange[] {
  const file = LearnedFileSchema.safeParse(text === null ? null : parseJson(text));
  if (!file.success) return [];
  return file.data.changes.flatMap((change) => LearnedChangeSchema.safeParse(change).data ?? []);
}

/** Names the work that a coworker learned from. */
export const chatSource = (chatId: string): string => `chat:${chatId}`;
export const scheduledSource = (chatId: string): string => `scheduled:${chatId}`;
export const isScheduledSource = (source: string): boolean => source.startsWith("scheduled:");

/** The message with which a session begins that learns from a chat. */
export const reviewPrompt = (chatId: string): string =>
  `Review the work in the Runtime session ${chatId} and update your files.`;
