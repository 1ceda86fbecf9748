import type { Locale } from "@mivo/shared/i18n/locales";
import type { Chat } from "@mivo/shared/records/chat";
import type { Coworker } from "@mivo/shared/records/coworker";
import { limitsTextOrNone } from "@mivo/shared/records/limits-told";
import type { Project } from "@mivo/shared/records/project";
import type { TrainedTask } from "@mivo/shared/records/trained-task";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { runtimePort } from "@mivo/shared/runtime/calling/port";
import {
  MEMORY_NOTE_SECTION_MAX,
  MEMORY_NOTE_TEXT_MAX,
  OWN_SESSION,
  requestKey,
  resultKey,
} from "@mivo/shared/runtime/state-requests";
import { getTextLocale } from "../../i18n/store";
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
import {
  approvalLanguageInstructions,
  embeddedViewsInstructions,
  joinLines,
  joinParagraphs,
  projectCredentialsInstructions,
} from "./fixed-blocks";
import {
  interactionInstructions,
  OWN_SESSION_RULE,
  personalScheduleParagraph,
  projectScheduleParagraph,
  proposalRules,
  type SyncProviderName,
  syncFolderRules,
  todoRequestParagraphs,
  trainedTaskSaveRules,
} from "./rules";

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
type TaskRows = readonly { readonly value: Pick<TrainedTask, "coworker_id" | "skill"> }[];

/** For a chat with one coworker outside projects. `onLimitContext` hears the limits as the coworker is told them. */
export async function buildPersonalInstructions(
  readers: AgentFileAccess,
  coworker: Row<Coworker>,
  syncProvider: SyncProviderName | null = null,
  onLimitContext?: (text: string) => void,
): Promise<string | ContextFailure> {
  const layers = await coworkerLayers(readers, coworker, null, onLimitContext);
  if (!isLayers(layers)) return layers;
  const locale = getTextLocale();
  const instructions = assembleInstructions({
    ...{ layers, locale, coworkerId: coworker.id, tasks: getTrainedTasks() },
    interaction: interactionInstructions(locale),
  });
  return joinParagraphs(instructions, syncProvider === null ? "" : syncFolderRules(syncProvider));
}

interface PersonalParts {
  /** What is the coworker's own. */
  readonly layers: readonly string[];
  readonly coworkerId: string;
  readonly tasks: TaskRows;
  readonly locale: Locale;
  readonly interaction: string;
}

export const assembleInstructions = ({
  layers,
  coworkerId,
  tasks,
  locale,
  interaction,
}: PersonalParts): string =>
  joinParagraphs(
    ...layers,
    proposalRules,
    trainedTaskSaveRules,
    personalScheduleParagraph(coworkerId, tasks),
    todoRequestParagraphs,
    interaction,
    approvalLanguageInstructions(locale),
  );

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

/** What the coworkers of a project know, and how to add to it. */
export const projectMemoryRules = (memory: string): string =>
  joinParagraphs(
    "Project memory (MEMORY.md at the project root), shared by every coworker in a thread:",
    memory,
    joinLines(
      "Write what is worth knowing about the project into this memory as below, and never edit MEMORY.md yourself. Notes of the thread's lead are applied immediately, without a prompt. Those of other coworkers are suggestions, which the person accepts or dismisses.",
      `To add a note, call the Runtime tool \`state_set\` in the thread's group with the key "${requestKey("memory-suggestion", OWN_SESSION)}" and a value with "id" (a new id for this request, at most 128 characters), "section" (a section heading, at most ${MEMORY_NOTE_SECTION_MAX} characters) and "text" (the note, a single line of at most ${MEMORY_NOTE_TEXT_MAX} characters). A section that is missing is created. ${OWN_SESSION_RULE}`,
      `Then call \`state_get\` with the key "${resultKey("memory-suggestion", OWN_SESSION)}" until its "id" is your request's id. Only the "status" "applied" means that the note is in the memory; "stored" means that it awaits the person's decision, and "rejected" that it was not saved.`,
      "Never describe the tools, keys or JSON to the person.",
    ),
  );

async function projectSecretsParagraph(projectId: string): Promise<string> {
  const secrets = await requestProjectSecrets({ action: "list", projectId });
  return secrets.ok ? projectCredentialsInstructions(secrets.names, secrets.signInNames ?? []) : "";
}

/** The thread that a coworker joins, or is about to lead. */
interface ThreadPlace {
  readonly project: Row<Pick<Project, "folder">>;
  readonly coworkerId: string;
  readonly chats: readonly Row<ThreadChat>[];
  /** Who may take part. */
  readonly coworkers: readonly Row<Pick<Coworker, "name">>[];
  readonly tasks: TaskRows;
}
type ThreadChat = Pick<Chat, "project_id" | "coworker_id" | "archived" | "active_session_id">;

export function buildThreadRules(
  { project, coworkerId, chats, coworkers, tasks }: ThreadPlace,
  viewsAvailable = runtimePort().viewsAvailable(),
): string {
  const locale = getTextLocale();
  const openChats = chats.filter(({ value }) => value.project_id === project.id && !value.archived);
  return joinParagraphs(
    workingFolderParagraph(project.value.folder),
    teammatesParagraph(
      coworkers.filter(({ id }) => id !== coworkerId),
      openChats,
    ),
    proposalRules,
    trainedTaskSaveRules,
    projectScheduleParagraph(coworkerId, tasks),
    todoRequestParagraphs,
    interactionInstructions(locale),
    embeddedViewsInstructions(locale, viewsAvailable),
    approvalLanguageInstructions(locale),
  );
}

/** Where a coworker works in a project; every helper of its hears the same. */
export function workingFolderParagraph(folder: string): string {
  const rules = `Work inside your working folder: the project folder \`${folder}\`, or the worktree or copy of it that the Runtime gave you, which is your current folder. Never copy or clone the project anywhere else. Put scratch files only in the temporary folder that the Runtime provides (the TMPDIR or TEMP environment variable), never in /tmp or C:\\tmp. A step outside the project still asks the person first.`;
  return joinParagraphs(
    rules,
    joinLines(
      "Every helper you start (a subagent, a Runtime session or any other agent) gets this paragraph at the top of its instructions or prompt, word for word:",
      rules,
    ),
  );
}

function teammatesParagraph(teammates: ThreadPlace["coworkers"], chats: readonly Row<ThreadChat>[]): string {
  if (teammates.length === 0) return "You have no teammates in this project.";
  const lines = teammates.map(({ id, value: { name } }) => {
    const sessions = chats.flatMap(({ value }) =>
      value.coworker_id === id ? [JSON.stringify(value.active_session_id)] : [],
    );
    return sessions.length === 0
      ? `- ${name}: no open chat. The person can bring them in by naming them in a message.`
      : `- ${name}: open chat. Post to ${sessions.join(", ")}.`;
  });
  return joinLines("Your teammates in this project. Message them with the Runtime's post tool:", ...lines);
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
