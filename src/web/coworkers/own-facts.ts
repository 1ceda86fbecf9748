import type { OwnFacts } from "@mivo/shared/coworkers/chat-start";
import { TOLD_FILES } from "@mivo/shared/coworkers/own-files";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { featureOff } from "../device/bridge";
import { limitsRefusal } from "../limits/chat-gates";
import {
  type FileReadFailure,
  limitReadFailure,
  type MissingLimit,
  readLimits,
  type ToldLimits,
} from "../limits/limits-text";
import type { LimitScope } from "../limits/links";
import { readAgentFile } from "../runtime/agent-files";
import { prepareCoworkerFolder } from "./own-folder";
import { readWorkspaceSkills, skillReadFailure } from "./start-checks";
import type { StartFailure } from "./start-result";

// What is the coworker's own when a chat of its starts. The Runtime keeps what the coworker is told with the session: a
// later change of records or files reaches it in its next one.

type Read<Value> = { readonly ok: true; readonly value: Value } | StartFailure;

/** Reads all of it at once, for a chat that works in `cwd`. */
export async function readOwnFacts(
  client: RuntimeCaller,
  coworker: OwnFacts["coworker"],
  projectId: string | null,
  cwd: string,
): Promise<Read<OwnFacts>> {
  const { id } = coworker;
  const [limits, files, skills, folder] = await Promise.all([
    readReadyLimits({ coworkerId: id, projectId }),
    readToldFiles(id),
    readWorkspaceSkills(client, id, cwd),
    featureOff("coworkerFolders") ? null : prepareCoworkerFolder(id, client),
  ]);
  if (!limits.ok) return limits;
  if (!files.ok) return files;
  if (skills && "skillReadError" in skills) return skillReadFailure(skills);
  if (folder && !folder.ok) return { ok: false, kind: "files" };
  return {
    ok: true,
    value: {
      coworker,
      ...limits.value,
      files: files.value,
      skillFolders: skills,
      folder: folder?.folder ?? null,
    },
  };
}

async function readReadyLimits(scope: LimitScope): Promise<Read<ToldLimits>> {
  const notReady = await limitsRefusal(scope);
  if (notReady) return { ok: false, kind: "runtime", error: notReady };
  const told = await readLimits(scope);
  return told && "limits" in told ? { ok: true, value: told } : contextReadFailure(told);
}

async function readToldFiles(coworkerId: string): Promise<Read<readonly string[]>> {
  const files = await Promise.all(TOLD_FILES.map((name) => readAgentFile(`coworkers/${coworkerId}/${name}`)));
  const texts: string[] = [];
  for (const file of files) {
    if (!file.ok && file.error !== "not_found") return contextReadFailure(limitReadFailure(file));
    texts.push(file.ok ? file.text : "");
  }
  return { ok: true, value: texts };
}

/** Why a chat did not start whose coworker could not be told all. */
export function contextReadFailure(
  failure: FileReadFailure | MissingLimit | { readonly error: "cwd_missing" },
): StartFailure {
  if (failure === null) return { ok: false, kind: "files" };
  if ("error" in failure)
    return failure.error === "cwd_missing"
      ? { ok: false, kind: "folder", error: "unavailable", reason: failure.error }
      : { ok: false, kind: "runtime", error: { code: failure.error, message: "Runtime is offline" } };
  const { reported } = failure;
  return {
    ok: false,
    kind: "files",
    ...("limit" in failure && { missing: failure }),
    ...(reported !== undefined && { reported }),
  };
}
