import { statSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, sep } from "node:path";
import type { ProjectCandidate } from "@mivo/shared/runtime/protocol/tools/folders";
import type { RuntimeContext } from "../context";
import type { PastWork } from "../harness/harnesses";

/** The folders in which the AI apps have worked, here or elsewhere, the last used one first. */
export async function projectCandidates(context: RuntimeContext): Promise<readonly ProjectCandidate[]> {
  const known = context.database
    .prepare<[], PastWork & { readonly id: string }>(
      "SELECT id, harness_id AS harness, cwd, coalesce(last_event_at, created_at) AS at FROM sessions",
    )
    .all();
  const own = known.filter(({ id }) => !context.ownership.isOthers(id));
  // The Runtime's own conversations are also among those that the AI apps remember.
  const knownFolders = new Set(known.map(({ harness, cwd }) => `${harness} ${cwd}`));
  const others = (await context.harnesses.pastWork()).filter(
    ({ harness, cwd }) => !knownFolders.has(`${harness} ${cwd}`),
  );

  const folders = new Map<string, { harnesses: Set<string>; at: number; count: number }>();
  for (const { harness, cwd, at } of [...own, ...others]) {
    const changedAt = folderChangedAt(cwd);
    if (changedAt === null || isNoProject(cwd, context.directory)) continue;
    const folder = folders.get(cwd) ?? { harnesses: new Set(), at: 0, count: 0 };
    folder.harnesses.add(harness);
    folder.at = Math.max(folder.at, at ?? changedAt);
    folder.count += 1;
    folders.set(cwd, folder);
  }
  return [...folders]
    .sort(([, one], [, other]) => other.at - one.at)
    .map(([path, { harnesses, at, count }]) => ({
      path,
      harnesses: [...harnesses],
      session_count: count,
      last_used_at: new Date(at).toISOString(),
    }));
}

/** Null for a folder that is gone. */
function folderChangedAt(path: string): number | null {
  const stats = statSync(path, { throwIfNoEntry: false });
  return stats?.isDirectory() ? Math.round(stats.mtimeMs) : null;
}

const isNoProject = (path: string, directory: string) =>
  dirname(path) === path ||
  [directory, tmpdir()].some((root) => path === root || path.startsWith(root + sep));
