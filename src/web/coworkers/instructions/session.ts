import { assembleInstructions, projectMemoryRules } from "@mivo/shared/coworkers/instructions/assemble";
import {
  joinParagraphs,
  projectCredentialsInstructions,
} from "@mivo/shared/coworkers/instructions/fixed-blocks";
import { type SyncProviderName, syncFolderRules } from "@mivo/shared/coworkers/instructions/rules";
import type { Coworker } from "@mivo/shared/records/coworker";
import { limitsTextOrNone } from "@mivo/shared/records/limits-told";
import type { Project } from "@mivo/shared/records/project";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { LimitRecord } from "../../limits/compile";
import {
  collectLimitsText,
  type FileReadFailure,
  limitReadFailure,
  type MissingLimit,
} from "../../limits/limits-text";
import { readAgentFile } from "../../runtime/agent-files";
import { projectMemoryRequest, requestProjectSecrets } from "../../runtime/project-requests";
import { getHardLimits, getTrainedTasks } from "../../stores/records";
import { verifyChatScratch } from "../start-checks";
import type { StartFailure } from "../start-result";
import { readPersonSide } from "./rules";

// The instructions with which a coworker's session starts. The Runtime keeps them with the session: a later change
// of records or files reaches the coworker in its next one.

/** Where instructions find what is the coworker's own. */
export interface AgentFileAccess {
  readonly read: (path: string) => ReturnType<typeof readAgentFile>;
  readonly limits: () => readonly LimitRecord[];
}

export const agentFileAccess: AgentFileAccess = { read: readAgentFile, limits: getHardLimits };

/** For a chat in a folder that the Runtime may have made for it. */
export interface AgentContextReaders extends AgentFileAccess {
  readonly grant: typeof verifyChatScratch;
}

export const agentContextReaders: AgentContextReaders = { ...agentFileAccess, grant: verifyChatScratch };

/** Why there are no instructions. */
type ContextFailure = FileReadFailure | MissingLimit | { readonly error: "cwd_missing" };

interface Row<Value> {
  readonly id: string;
  readonly value: Value;
}

/** For a chat with one coworker outside projects. `onLimitContext` hears the limits as the coworker is told them. */
export async function buildPersonalInstructions(
  readers: AgentFileAccess,
  coworker: Row<Coworker>,
  syncProvider: SyncProviderName | null = null,
  onLimitContext?: (text: string) => void,
): Promise<string | ContextFailure> {
  const layers = await coworkerLayers(readers, coworker, null, onLimitContext);
  if (!isLayers(layers)) return layers;
  const person = readPersonSide();
  const instructions = assembleInstructions({
    layers,
    person,
    coworker,
    tasks: getTrainedTasks(),
  });
  return joinParagraphs(instructions, syncProvider === null ? "" : syncFolderRules(syncProvider));
}

/** Why a chat did not start without its instructions. */
export function contextReadFailure(failure: ContextFailure): StartFailure {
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

/** For a chat in a thread of a project: what the coworker and the project bring. The thread's rules follow it. */
export async function buildThreadInstructions(
  client: RuntimeCaller,
  readers: AgentFileAccess,
  project: Row<Pick<Project, "folder">>,
  coworker: Row<Coworker>,
  onLimitContext?: (text: string) => void,
): Promise<string | ContextFailure> {
  const layers = await coworkerLayers(readers, coworker, project.id, onLimitContext);
  if (!isLayers(layers)) return layers;
  const memory = await projectMemoryRequest(project.id, undefined, client);
  if (!memory.ok) {
    const { error } = memory;
    return error === "runtime_unreachable" || error === "cwd_missing" ? { error } : null;
  }
  return joinParagraphs(
    ...layers,
    projectMemoryRules(memory.memory.text),
    await projectSecretsParagraph(project.id),
  );
}

async function projectSecretsParagraph(projectId: string): Promise<string> {
  const secrets = await requestProjectSecrets({ action: "list", projectId });
  return secrets.ok ? projectCredentialsInstructions(secrets.names, secrets.signInNames ?? []) : "";
}

const isLayers = (layers: readonly string[] | ContextFailure): layers is readonly string[] =>
  Array.isArray(layers);

/** What the coworker was told for all its work, and its limits in this project. */
async function coworkerLayers(
  { read, limits }: AgentFileAccess,
  { id, value: { instructions = "" } }: Row<Coworker>,
  projectId: string | null,
  onLimitContext: ((text: string) => void) | undefined,
): Promise<readonly string[] | ContextFailure> {
  const layers = [instructions];
  for (const name of ["AGENTS.md", "memory.md"]) {
    const file = await read(`coworkers/${id}/${name}`);
    if (file.ok) layers.push(file.text.trim() === "" ? "" : file.text);
    else if (file.error !== "not_found") return limitReadFailure(file);
  }
  const limitsText = await collectLimitsText(id, limits(), read, projectId);
  if (typeof limitsText !== "string") return limitsText;
  onLimitContext?.(limitsTextOrNone(limitsText));
  return [...layers, limitsText];
}
