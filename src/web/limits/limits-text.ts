import type { LimitPolicy } from "@mivo/shared/records/hard-limit";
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

const list = (heading: string, limits: readonly LimitRecord[]): string =>
  limits.length === 0 ? "" : [heading, ...limits.map(({ value }) => `- ${value.text}`)].join("\n");

const PROJECT_LIMITS_RULE =
  "Project limits are managed by the person in the project's Limits section. Direct requests to add or change them there. Never write project limits to coworker files.";

/** What a coworker is told; "" where it has no limits outside projects. A file that is missing is written anew. */
export async function collectLimitsText(
  coworkerId: string,
  limits: readonly LimitRecord[],
  read: (path: string) => Promise<FileReply>,
  projectId: string | null = null,
  compile: typeof compileLimit = compileLimit,
): Promise<string | FileReadFailure | MissingLimit> {
  // In one order, whichever of them was written last: another text would mean other limits.
  const own = limits
    .filter(({ value }) => limitAppliesTo(value, coworkerId, projectId))
    .sort((one, other) => (one.id < other.id ? -1 : 1));
  const texts: string[] = [];
  const readFile = ({ id, value }: LimitRecord) =>
    read(value.adr_path ?? hardLimitAdrPath(`coworkers/${coworkerId}`, id));
  for (const limit of own) {
    const { id } = limit;
    if (!isInWords(limit)) continue;
    let file = await readFile(limit);
    if (!file.ok && file.error === "not_found") {
      const rebuilt = await compile(limit, coworkerId);
      if (rebuilt === "removed" || (rebuilt && !isInWords(rebuilt))) continue;
      if (rebuilt) file = await readFile(rebuilt);
    }
    if (file.ok) texts.push(file.text);
    else if (file.error !== "not_found") return limitReadFailure(file);
    else return { limit: id, owner: coworkerId };
  }
  const asksFirst = ({ value }: LimitRecord) => value.mode === "ask_first";
  return [
    ...texts,
    list(
      "Limits: never do any of the following.",
      own.filter((limit) => !asksFirst(limit)),
    ),
    list(
      "Ask first: before you do any of the following, say plainly what you are about to do and wait for the person's OK. The tool may also ask them. Do not treat these as forbidden.",
      own.filter(asksFirst),
    ),
    projectId === null ? "" : PROJECT_LIMITS_RULE,
  ]
    .filter((text) => text !== "")
    .join("\n\n");
}

const NO_LIMITS = "No limits apply.";

/** The same for a chat that is told of its limits anew: it hears also that there are none. */
export function limitsTextOrNone(text: string): string {
  if (text === "") return NO_LIMITS;
  return text === PROJECT_LIMITS_RULE ? `${NO_LIMITS}\n\n${text}` : text;
}
