/*
 * Finds a pair of tasks that look like the same job, and remembers in `localStorage` which pairs
 * the person chose to keep. Names and descriptions become sets of words, and two tasks of one
 * coworker are alike if either set overlaps enough. Pairs are known by a key made of both ids; the
 * caller passes the kept keys in, so the search itself reads no storage.
 */
import { parseJson } from "@mivo/shared/values/json";
import { z } from "zod";
import type { TaskItem } from "./coworker-tasks";

// Two tasks of a coworker that seem to be one and the same job.

type Named = Pick<TaskItem, "id" | "name" | "description"> & {
  readonly task: Pick<TaskItem["task"], "coworker_id" | "skill">;
};

/** The first two that look alike and that the person did not want to keep both. */
export function findDuplicateTasks<Item extends Named>(
  items: readonly Item[],
  keptBoth: readonly string[],
): readonly [Item, Item] | null {
  // The word sets are made once per task here, since each task may be compared with many others.
  const known = items.map((item) => ({
    item,
    name: nameWords(item),
    about: wordsOf(item.description ?? ""),
  }));
  // Starting after `index` compares each pair once and no task with itself. Pairs come in list
  // order.
  for (const [index, first] of known.entries())
    for (const second of known.slice(index + 1))
      if (areAlike(first, second) && !keptBoth.includes(keptBothKey(first.item.id, second.item.id)))
        return [first.item, second.item];
  return null;
}

type Words = ReadonlySet<string>;

interface KnownItem {
  readonly item: Named;
  readonly name: Words;
  readonly about: Words;
}

const NAME_OVERLAP = 0.75;
const DESCRIPTION_OVERLAP = 0.6;

function areAlike(a: KnownItem, b: KnownItem): boolean {
  if (a.item.task.coworker_id !== b.item.task.coworker_id) return false;
  const smaller = Math.min(a.name.size, b.name.size);
  // Measured against the smaller name, so "Weekly report" within "Weekly sales report" scores 2 /
  // 2. A single word is not enough, or "Report" would match every name that has it.
  if (smaller >= 2 && countShared(a.name, b.name) / smaller >= NAME_OVERLAP) return true;
  const shared = countShared(a.about, b.about);
  // Here the shared words are set against all distinct words of both: 7 shared of 7 and 8 gives 7
  // / (7 + 8 - 7) = 0.875.
  return shared > 0 && shared / (a.about.size + b.about.size - shared) >= DESCRIPTION_OVERLAP;
}

const countShared = (a: Words, b: Words) => [...a].filter((word) => b.has(word)).length;

/**
 * The skill's words count too, so a name that is worded differently can still match through its
 * skill.
 */
const nameWords = ({ name, task }: Named) => wordsOf(`${name} ${task.skill.replaceAll("-", " ")}`);

/** Without accents and short words. */
const wordsOf = (text: string): Words =>
  new Set(
    text
      .normalize("NFKD")
      .replace(/\p{M}/gu, "")
      .toLowerCase()
      .match(/[\p{L}\p{N}]{3,}/gu),
  );

const KEPT_BOTH = "mivo.tasks.keptBoth";
/**
 * Stored data that is not a list of strings counts as no pairs instead of throwing.
 */
const KeptBothSchema = z.array(z.string()).catch([]);

/**
 * Sorting gives the same key whichever task comes first. Changing the format would orphan the keys
 * already stored.
 */
export const keptBothKey = (first: string, second: string): string => [first, second].sort().join(" ");

export const keptBothPairs = (): readonly string[] =>
  KeptBothSchema.parse(parseJson(localStorage.getItem(KEPT_BOTH) ?? ""));

/** The pair is not asked about again. */
export function rememberKeptBoth(key: string): readonly string[] {
  // The set keeps a key from being stored twice. The new list is returned so that the caller can
  // use it without reading storage again.
  const pairs = [...new Set([...keptBothPairs(), key])];
  localStorage.setItem(KEPT_BOTH, JSON.stringify(pairs));
  return pairs;
}
