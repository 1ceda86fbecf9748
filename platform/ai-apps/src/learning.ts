import { LEARNED_FILE, type LearnedKind } from "@mivo/shared/coworkers/learned";
import { z } from "zod";
import { taskFolder } from "./tasks";

// What a scripted app makes of finished work: it keeps what the person wrote as a rule, and forgets nothing else.

/** How a person teaches it something in passing. */
export const LESSON = /^(remember to|always|never|next time in ([^:]+):) (.+)$/i;

interface Lesson {
  readonly kind: LearnedKind;
  readonly text: string;
  readonly task: string | null;
}

/** A file of the coworker's folder, and what it holds from now on. */
interface FileChange {
  readonly file: string;
  next(old: string): string;
}

const WorkSchema = z.array(z.object({ person: z.string().optional() }));
const EntrySchema = z.object({ source: z.string(), at: z.string() });

const startCase = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

function lessonsIn(work: string): readonly Lesson[] {
  const lines = WorkSchema.parse(JSON.parse(work)).flatMap(({ person = "" }) => person.split("\n"));
  return lines.flatMap((line): readonly Lesson[] => {
    const [, word = "", task, text = ""] = line.trim().match(LESSON) ?? [];
    if (text === "") return [];
    if (task !== undefined) return [{ kind: "task", text: `${task}: ${text}`, task: taskFolder(task) }];
    const isHabit = word.toLowerCase() === "remember to";
    return [
      {
        kind: isHabit ? "habit" : "standard",
        text: startCase(isHabit ? text : `${word} ${text}`),
        task: null,
      },
    ];
  });
}

const HEADINGS = { habit: "## How I work", standard: "## Standards" };

function withLine(old: string, heading: string, line: string): string {
  const text = old.includes(heading) ? old : `${old.trimEnd()}\n\n${heading}\n`.trimStart();
  return text.replace(heading, () => `${heading}\n- ${line}`);
}

function fileFor({ kind, text, task }: Lesson): FileChange {
  if (kind === "task")
    return {
      file: `skills/${task}/SKILL.md`,
      next: (old) =>
        `${old.trimEnd()}\n${(old.match(/^\d+\. /gm)?.length ?? 0) + 1}. ${text.replace(/^[^:]+: /, "")}\n`,
    };
  return { file: "AGENTS.md", next: (old) => withLine(old, HEADINGS[kind], text) };
}

/** What changes in the coworker's files after the work that it was told of. */
export function learnFrom(told: string): readonly FileChange[] {
  const work = told.match(/^The work is (\[.*\])$/m)?.[1] ?? "[]";
  const example = EntrySchema.parse(JSON.parse(told.match(/^\{"kind":.*\}$/m)?.[0] ?? "{}"));
  const lessons = lessonsIn(work);
  if (lessons.length === 0) return [];
  const entries = lessons.map((lesson) => ({ ...lesson, source: example.source, at: example.at }));
  return [
    ...lessons.map(fileFor),
    {
      file: LEARNED_FILE,
      next(old) {
        const { changes } = old === "" ? { changes: [] } : (JSON.parse(old) as { changes: unknown[] });
        return `${JSON.stringify({ changes: [...changes, ...entries] }, null, 2)}\n`;
      },
    },
  ];
}
