import type { LimitPolicy } from "@mivo/shared/records/hard-limit";
import { inTellingOrder, limitsAsTold } from "@mivo/shared/records/limits-told";
import type { readAgentFile } from "../runtime/agent-files";
import { compileLimit, type LimitRecord } from "./compile";
import { hardLimitAdrPath, limitAppliesTo } from "./records";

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

const isEmptyPolicy = ({ kind: _kind, ...patterns }: LimitPolicy): boolean =>
  Object.values(patterns).every((list) => list.length === 0);

/** The Runtime enforces patterns by itself; what they cannot say stands in a file, and the coworker has to keep to it. */
export const isInWords = ({ value: { policy } }: LimitRecord): boolean =>
  policy !== null && isEmptyPolicy(policy);

/** What a coworker is told; "" where it has no limits outside projects. A file that is missing is written anew. */
export async function collectLimitsText(
  coworkerId: string,
  limits: readonly LimitRecord[],
  read: (path: string) => Promise<FileReply>,
  projectId: string | null = null,
  isProposing = false,
): Promise<string | FileReadFailure | MissingLimit> {
  const own = inTellingOrder(limits.filter(({ value }) => limitAppliesTo(value, coworkerId, projectId)));
  const texts: string[] = [];
  const readFile = ({ id, value }: LimitRecord) =>
    read(value.adr_path ?? hardLimitAdrPath(`coworkers/${coworkerId}`, id));
  for (const limit of own) {
    const { id } = limit;
    if (!isInWords(limit)) continue;
    let file = await readFile(limit);
    if (!file.ok && file.error === "not_found") {
      const rebuilt = await compileLimit(limit, coworkerId);
      if (rebuilt === "removed" || (rebuilt && !isInWords(rebuilt))) continue;
      if (rebuilt) file = await readFile(rebuilt);
    }
    if (file.ok) texts.push(file.text);
    else if (file.error !== "not_found") return limitReadFailure(file);
    else return { limit: id, owner: coworkerId };
  }
  return limitsAsTold(own, texts, projectId, isProposing);
}
