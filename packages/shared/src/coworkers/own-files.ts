import type { HardLimit, LimitPolicy } from "../records/hard-limit";

// What a coworker keeps in its own folder, and which of its limits stand there.

interface Limit {
  readonly id: string;
  readonly value: Pick<HardLimit, "policy" | "adr_path">;
}

/** What a coworker is told of itself at the start of each chat, beside its record. */
export const TOLD_FILES = ["AGENTS.md", "memory.md"];

const withSlashes = (folder: string): string => folder.replaceAll("\\", "/");

/** The file that tells a coworker of a limit, in its own folder. */
export const hardLimitAdrPath = (folder: string, limitId: string): string =>
  `${withSlashes(folder)}/adrs/hard-limit-${limitId}.md`;

export const isEmptyPolicy = ({ kind: _, ...patterns }: LimitPolicy): boolean =>
  Object.values(patterns).every((list) => list.length === 0);

/** The Runtime enforces patterns by itself; what they cannot say stands in a file, and the coworker has to keep to it. */
export const isInWords = ({ value: { policy } }: Limit): boolean => policy !== null && isEmptyPolicy(policy);

/** That file, as a path within the Runtime's folder. */
export const standardFile = ({ id, value }: Limit, coworkerId: string): string =>
  value.adr_path ?? hardLimitAdrPath(`coworkers/${coworkerId}`, id);

interface OwnPaths {
  readonly writable_dirs: readonly string[];
  /** Files within them that change only with the person's yes. */
  readonly ask_paths: readonly string[];
}

/** What a coworker may write to beside the folder that it works in. `limits`: those that bind it there. */
export const ownPaths = (folder: string, limits: readonly Pick<Limit, "id">[]): OwnPaths => ({
  writable_dirs: [withSlashes(folder)],
  ask_paths: [`${withSlashes(folder)}/limits.md`, ...limits.map(({ id }) => hardLimitAdrPath(folder, id))],
});
