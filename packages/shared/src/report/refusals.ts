import { z } from "zod";
import { refusalBaseline } from "../redaction/refusal";
import type { RuntimeErrorData } from "../runtime/protocol/errors";
import { recordActivity } from "./activity";
import { BreadcrumbTimeSchema, breadcrumbTime } from "./breadcrumbs";

/** The newest refusals that a report carries. */
export const BREADCRUMB_LIMIT = 20;
const FIELD_LIMIT = 128;
const LABEL_LIMIT = 60;

/** One refused call or skipped event. */
export const RuntimeBreadcrumbSchema = z.strictObject({
  timestamp: BreadcrumbTimeSchema,
  category: z.literal("runtime"),
  data: z.strictObject({
    tool: z.string().min(1).max(64),
    code: z.string().min(1).max(64),
    /** The argument that was refused. */
    field: z.string().min(1).max(FIELD_LIMIT).nullable(),
  }),
});
export type RuntimeBreadcrumb = z.infer<typeof RuntimeBreadcrumbSchema>;

export const RuntimeBreadcrumbListSchema = z.array(RuntimeBreadcrumbSchema).max(BREADCRUMB_LIMIT);

/** The newest refusals of this half, oldest first. */
let crumbs: readonly RuntimeBreadcrumb[] = [];

export const runtimeBreadcrumbs = (): readonly RuntimeBreadcrumb[] => crumbs;

/** Removes the breadcrumbs that a delivered problem report carried: these very objects. */
export function forgetRuntimeBreadcrumbs(delivered: readonly RuntimeBreadcrumb[]): void {
  crumbs = crumbs.filter((crumb) => !delivered.includes(crumb));
}

function record(data: RuntimeBreadcrumb["data"], now: number): RuntimeBreadcrumb {
  const crumb = { timestamp: breadcrumbTime(now), category: "runtime" as const, data };
  crumbs = [...crumbs, crumb].slice(-BREADCRUMB_LIMIT);
  recordActivity(crumb);
  return crumb;
}

export function recordRefusal(
  tool: string,
  error: RuntimeErrorData,
  args: Readonly<Record<string, unknown>>,
  now = Date.now(),
): RuntimeBreadcrumb {
  // One field that does not fit the shape would make every report invalid that carries the trail.
  const field = refusedFieldPath(error, args)?.slice(0, FIELD_LIMIT) || null;
  return record({ tool, code: error.code, field }, now);
}

/** A session event that this version does not understand was left out. */
export function recordSkippedEvent(type: string, kind: string, now = Date.now()): void {
  const field = `${type.slice(0, LABEL_LIMIT)}/${kind.slice(0, LABEL_LIMIT)}`;
  record({ tool: "events", code: "unknown_event", field }, now);
}

/** The text file of a hard limit was written anew. */
export function recordLimitFileRebuilt(now = Date.now()): void {
  record({ tool: "spawn", code: "adr_rebuilt", field: null }, now);
}

// Which argument a refusal is about. Both shapes are plain.

const IssuesSchema = z.object({ issues: z.array(z.object({ path: z.array(z.string()) })).min(1) });
const NamedFieldSchema = z.object({ field: z.string() });

/** The refused argument as a dotted path: named by the refusal's details, or else last in its message. */
export function refusedFieldPath(
  error: RuntimeErrorData,
  args: Readonly<Record<string, unknown>>,
): string | null {
  const path = IssuesSchema.safeParse(error.details).data?.issues[0]?.path;
  if (path !== undefined && path.length > 0) return path.join(".");
  const named = NamedFieldSchema.safeParse(error.details).data?.field;
  if (named !== undefined && Object.hasOwn(args, named)) return named;

  const { baseline } = refusalBaseline(error, args);
  let last: { name: string | null; at: number } = { name: null, at: -1 };
  for (const name of Object.keys(args)) {
    const at = lastWord(baseline, name);
    if (at > last.at) last = { name, at };
  }
  return last.name;
}

/** Where the word last stands by itself, or -1. */
function lastWord(text: string, word: string): number {
  const isWordCharacter = (at: number) => /[\p{L}\p{N}_]/u.test(text.charAt(at));
  let at = word === "" ? -1 : text.lastIndexOf(word);
  while (at >= 0 && (isWordCharacter(at - 1) || isWordCharacter(at + word.length))) {
    at = at === 0 ? -1 : text.lastIndexOf(word, at - 1);
  }
  return at;
}
