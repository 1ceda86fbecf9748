import { isInWords, standardFile } from "@mivo/shared/coworkers/own-files";
import { inTellingOrder } from "@mivo/shared/records/limits-told";
import { readAgentFile } from "../runtime/agent-files";
import { compileLimit, type LimitRecord, limitsOf } from "./compile";
import type { LimitScope } from "./links";

/** A limit that applies, but whose text cannot be read. */
export interface MissingLimit {
  readonly limit: string;
  readonly owner: string;
  readonly reported?: boolean;
}

// What a coworker is told of its limits.

type FileReply = Awaited<ReturnType<typeof readAgentFile>>;
type FailedRead = Extract<FileReply, { readonly ok: false }>;

/** Why a coworker's files gave no text; null where no more is known. */
export type FileReadFailure =
  { readonly error: "runtime_unreachable" } | { readonly reported: boolean } | null;

export function limitReadFailure({ error, reported }: FailedRead): FileReadFailure {
  if (error === "runtime_unreachable") return { error };
  return reported === undefined ? null : { reported };
}

export interface ToldLimits {
  /** Those that bind in a place, in telling order. */
  readonly limits: readonly LimitRecord[];
  /** What files say of those that are in words only. */
  readonly standards: readonly string[];
}

/** Reads what a coworker is told of its limits in a place. A file that is missing is written anew. */
export async function readLimits(scope: LimitScope): Promise<ToldLimits | FileReadFailure | MissingLimit> {
  const limits = inTellingOrder(limitsOf(scope));
  const read = await Promise.all(
    limits.filter(isInWords).map((limit) => readStandard(limit, scope.coworkerId)),
  );
  const standards: string[] = [];
  for (const standard of read) {
    if (typeof standard !== "string") return standard;
    standards.push(standard);
  }
  return { limits, standards };
}

/** "" for a limit that is no longer in words only. */
async function readStandard(
  limit: LimitRecord,
  coworkerId: string,
): Promise<string | FileReadFailure | MissingLimit> {
  const readFile = (one: LimitRecord) => readAgentFile(standardFile(one, coworkerId));
  let file = await readFile(limit);
  if (!file.ok && file.error === "not_found") {
    const rebuilt = await compileLimit(limit, coworkerId);
    if (rebuilt === "removed" || (rebuilt && !isInWords(rebuilt))) return "";
    if (rebuilt) file = await readFile(rebuilt);
  }
  if (file.ok) return file.text;
  return file.error === "not_found" ? { limit: limit.id, owner: coworkerId } : limitReadFailure(file);
}
