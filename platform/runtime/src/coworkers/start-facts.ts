import type { OwnFacts } from "@mivo/shared/coworkers/chat-start";
import type { StartPlace } from "@mivo/shared/coworkers/instructions/assemble";
import { isInWords, standardFile, TOLD_FILES } from "@mivo/shared/coworkers/own-files";
import type { Coworker } from "@mivo/shared/records/coworker";
import type { Project } from "@mivo/shared/records/project";
import type { RuntimeContext } from "../context";
import { makeCoworkerFolder, readOwnText, skillFolders } from "../folders/own-folders";
import { requireFolders } from "../folders/require-folders";
import type { WorkPlace } from "../limits/binding-limits";
import { readMemory } from "../memory/project-memory";
import { refuse } from "../refusal";

// What a chat's start depends on, read from records and files.

interface Row<Value> {
  readonly id: string;
  readonly value: Value;
}

/** Reads what is the coworker's own. Its limits in that place have to be ready. */
export function ownFacts(context: RuntimeContext, coworker: Row<Coworker>, place: WorkPlace): OwnFacts {
  const { directory } = context;
  const { id } = coworker;
  const folder = makeCoworkerFolder(directory, id);
  const limits = context.limits.of(place);
  return {
    coworker,
    folder,
    limits,
    files: TOLD_FILES.map((name) => readToldFile(folder, name)),
    skillFolders: skillFolders(directory, id),
    standards: limits
      .filter(isInWords)
      .map(
        (limit) =>
          readOwnText(directory, standardFile(limit, id)) ??
          refuse("harness_feature_unavailable", "A limit's text is gone", { reason: "limits_not_compiled" }),
      ),
  };
}

function readToldFile(folder: string, name: string): string {
  try {
    return readOwnText(folder, name) ?? "";
  } catch {
    return refuse("workspace_failed", "A file of the coworker cannot be read", { reason: "unreadable_file" });
  }
}

/** Waits until the limits of a place are worked out: anew where that had failed, or where a limit's text is gone. */
export async function limitsReady(
  { directory, limits, records }: RuntimeContext,
  place: WorkPlace,
  signal: AbortSignal,
): Promise<void> {
  const { coworker_id } = place;
  for (const limit of limits.of(place)) {
    const { id, value, version } = limit;
    const isLost = isInWords(limit) && readOwnText(directory, standardFile(limit, coworker_id)) === null;
    if (!isLost && (value.policy !== null || value.compile?.state !== "failed")) continue;
    const rebuilt = isLost && { policy: null, compile_rebuild_owner: coworker_id };
    records.write("hard_limits", id, { ...value, compile: null, ...rebuilt }, { if_version: version });
  }
  await limits.forJudge(place, signal);
  signal.throwIfAborted();
}

/** The thread of a project that a coworker joins, or is about to lead. */
export function threadPlace(
  context: RuntimeContext,
  project: Row<Project>,
  threadId: string,
  { user_id, organization_id }: Coworker,
): StartPlace {
  const { records } = context;
  requireFolders(context, project.value.folder);
  const known = readMemory(context, project.id);
  if (!known.ok) refuse("workspace_failed", "The project's memory cannot be read", { reason: known.error });
  const secrets = context.projectSecrets.configure({ action: "list", project_id: project.id });
  return {
    kind: "thread",
    project,
    threadId,
    thread: records.read("threads", threadId)?.value ?? null,
    chats: records.known("chats", { thread_id: threadId }),
    coworkers: records.known("coworkers", { user_id, organization_id }),
    memory: known.memory.text,
    secrets:
      secrets.ok && "names" in secrets
        ? { names: secrets.names, signInNames: secrets.signInNames ?? [] }
        : { names: [], signInNames: [] },
  };
}
