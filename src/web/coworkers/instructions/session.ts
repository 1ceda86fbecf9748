import type { Coworker } from "@mivo/shared/records/coworker";
import type { Project } from "@mivo/shared/records/project";
import { getTextLocale } from "../../i18n/store";
import type { LimitRecord } from "../../limits/compile";
import {
  collectLimitsText,
  type FileReadFailure,
  limitReadFailure,
  limitsTextOrNone,
  type MissingLimit,
} from "../../limits/limits-text";
import { readAgentFile } from "../../runtime/agent-files";
import { getHardLimits, getTrainedTasks } from "../../stores/records";
import type { StartFailure } from "../start-result";
import { approvalLanguageInstructions, joinParagraphs } from "./fixed-blocks";
import {
  interactionInstructions,
  personalScheduleParagraph,
  proposalRules,
  type SyncProviderName,
  syncFolderRules,
  teammateRules,
  todoRequestParagraphs,
  trainedTaskSaveRules,
  workingFolderRules,
} from "./rules";

// The instructions with which a coworker's session starts. The Runtime keeps them with the session: a later change
// of records or files reaches the coworker in its next one.

/** Where instructions find what is the coworker's own. */
export interface AgentFileAccess {
  readonly read: (path: string) => ReturnType<typeof readAgentFile>;
  readonly limits: () => readonly LimitRecord[];
}

export const agentContextReaders: AgentFileAccess = { read: readAgentFile, limits: getHardLimits };

/** Why there are no instructions. */
type ContextFailure = FileReadFailure | MissingLimit;

interface CoworkerRow {
  readonly id: string;
  readonly value: Coworker;
}

/** For a chat with one coworker outside projects. `onLimitContext` hears the limits as the coworker is told them. */
export async function buildPersonalInstructions(
  readers: AgentFileAccess,
  coworker: CoworkerRow,
  syncProvider: SyncProviderName | null = null,
  onLimitContext?: (text: string) => void,
): Promise<string | ContextFailure> {
  const layers = await coworkerLayers(readers, coworker, null, onLimitContext);
  if (!isLayers(layers)) return layers;
  const locale = getTextLocale();
  return joinParagraphs(
    ...layers,
    proposalRules,
    trainedTaskSaveRules,
    personalScheduleParagraph(coworker.id, getTrainedTasks()),
    todoRequestParagraphs,
    interactionInstructions(locale),
    approvalLanguageInstructions(locale),
    syncProvider === null ? "" : syncFolderRules(syncProvider),
  );
}

/** Why a chat did not start without its instructions. */
export function contextReadFailure(failure: ContextFailure): StartFailure {
  if (failure === null) return { ok: false, kind: "files" };
  if ("error" in failure)
    return { ok: false, kind: "runtime", error: { code: failure.error, message: "Runtime is offline" } };
  const { reported } = failure;
  return {
    ok: false,
    kind: "files",
    ...("limit" in failure && { missing: failure }),
    ...(reported !== undefined && { reported }),
  };
}

/** The thread that a coworker joins, or is about to lead. */
interface ThreadSituation {
  readonly project: { readonly id: string; readonly value: Pick<Project, "folder"> };
  /** The lead's name; null for the lead itself. */
  readonly lead: string | null;
  /** Those who have a chat in the thread. */
  readonly teammates: readonly string[];
}

/** For a chat in a thread of a project. */
export async function buildThreadInstructions(
  readers: AgentFileAccess,
  { id, value }: CoworkerRow,
  { project, lead, teammates }: ThreadSituation,
  onLimitContext?: (text: string) => void,
): Promise<string | ContextFailure> {
  const layers = await coworkerLayers(readers, { id, value }, project.id, onLimitContext);
  if (!isLayers(layers)) return layers;
  const locale = getTextLocale();
  const role = lead === null ? "the lead of this thread." : `in this thread. Its lead is ${lead}.`;
  return joinParagraphs(
    ...layers,
    workingFolderRules(project.value.folder),
    teammateRules(teammates),
    proposalRules,
    trainedTaskSaveRules,
    personalScheduleParagraph(id, getTrainedTasks()),
    todoRequestParagraphs,
    interactionInstructions(locale),
    approvalLanguageInstructions(locale),
    `You are ${value.name}${lead === null ? ", " : " "}${role}`,
  );
}

const isLayers = (layers: readonly string[] | ContextFailure): layers is readonly string[] =>
  Array.isArray(layers);

/** What the coworker was told for all its work, and its limits in this project. */
async function coworkerLayers(
  { read, limits }: AgentFileAccess,
  { id, value: { instructions = "" } }: CoworkerRow,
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
