import type { Locale } from "../../i18n/locales";
import type { Chat } from "../../records/chat";
import type { Coworker } from "../../records/coworker";
import type { Project } from "../../records/project";
import {
  MEMORY_NOTE_SECTION_MAX,
  MEMORY_NOTE_TEXT_MAX,
  OWN_SESSION,
  requestKey,
  resultKey,
} from "../../runtime/state-requests";
import {
  approvalLanguageInstructions,
  embeddedViewsInstructions,
  joinLines,
  joinParagraphs,
  modeAndBrowserInstructions,
} from "./fixed-blocks";
import {
  OWN_SESSION_RULE,
  personalScheduleParagraph,
  projectScheduleParagraph,
  proposalRules,
  type TrainedTaskRow,
  todoRequestParagraphs,
  trainedTaskSaveRules,
} from "./rules";

// What a coworker's session is told at its start, whether the person's page or the Runtime by itself starts it.

/** What the person has before them. */
export interface PersonSide {
  readonly locale: Locale;
  /** Whether they can have chats act without asking. */
  readonly canChangeMode: boolean;
  readonly viewsAvailable: boolean;
}

interface Row<Value> {
  readonly id: string;
  readonly value: Value;
}

interface PersonalParts {
  /** What is the coworker's own: its instructions, files and limits. */
  readonly layers: readonly string[];
  readonly person: PersonSide;
  readonly coworker: Row<Pick<Coworker, "name">>;
  readonly tasks: readonly TrainedTaskRow[];
  /** Whether what it is about concerns a project; its schedules are then those there. */
  readonly isForProject?: boolean;
}

/** For a chat with one coworker alone, outside threads. */
export const assembleInstructions = ({
  layers,
  person,
  coworker,
  tasks,
  isForProject = false,
}: PersonalParts): string =>
  joinParagraphs(
    ...layers,
    proposalRules,
    trainedTaskSaveRules,
    (isForProject ? projectScheduleParagraph : personalScheduleParagraph)(coworker.id, tasks),
    todoRequestParagraphs,
    modeAndBrowserInstructions(person.locale, person.canChangeMode),
    approvalLanguageInstructions(person.locale),
    `You are ${coworker.value.name}.`,
  );

/** The thread that a coworker joins, or is about to lead. */
interface ThreadPlace {
  readonly project: Row<Pick<Project, "folder">>;
  /** Null for a thread that is about to begin. */
  readonly groupId: string | null;
  readonly coworkerId: string;
  readonly chats: readonly Row<ThreadChat>[];
  /** Who may take part. */
  readonly coworkers: readonly Row<Pick<Coworker, "name">>[];
  readonly tasks: readonly TrainedTaskRow[];
  readonly person: PersonSide;
}
type ThreadChat = Pick<Chat, "project_id" | "coworker_id" | "archived" | "active_session_id">;

/** For a chat in a thread of a project, after what is the coworker's and the project's own. */
export function buildThreadRules({
  project,
  groupId,
  coworkerId,
  chats,
  coworkers,
  tasks,
  person: { locale, canChangeMode, viewsAvailable },
}: ThreadPlace): string {
  const openChats = chats.filter(({ value }) => value.project_id === project.id && !value.archived);
  return joinParagraphs(
    workingFolderParagraph(project.value.folder),
    teammatesParagraph(
      coworkers.filter(({ id }) => id !== coworkerId),
      openChats,
      groupId,
    ),
    proposalRules,
    trainedTaskSaveRules,
    projectScheduleParagraph(coworkerId, tasks),
    todoRequestParagraphs,
    modeAndBrowserInstructions(locale, canChangeMode),
    embeddedViewsInstructions(locale, viewsAvailable),
    approvalLanguageInstructions(locale),
  );
}

/** `lead`: the lead's name; null for a thread that is about to begin. */
export const threadRoleLine = (name: string, lead: string | null): string =>
  lead === null
    ? `You are ${name}, the lead of this thread.`
    : `You are ${name} in this thread. Its lead is ${lead}.`;

/** What the coworkers of a project know, and how to add to it. */
export const projectMemoryRules = (memory: string): string =>
  joinParagraphs(
    "Project memory (MEMORY.md at the project root), shared by every coworker in a thread:",
    memory,
    joinLines(
      "Write what is worth knowing about the project into this memory as below, and never edit MEMORY.md yourself. Notes of the thread's lead are applied immediately, without a prompt. Those of other coworkers are suggestions, which the person accepts or dismisses.",
      `To add a note, call the Runtime tool \`state_set\` in the thread's group with the key "${requestKey("memory-suggestion", OWN_SESSION)}" and a value with "id" (a new id for this request, at most 128 characters), "section" (a section heading, at most ${MEMORY_NOTE_SECTION_MAX} characters) and "text" (the note, a single line of at most ${MEMORY_NOTE_TEXT_MAX} characters). A section that is missing is created. ${OWN_SESSION_RULE}`,
      `Then call \`state_get\` with the key "${resultKey("memory-suggestion", OWN_SESSION)}" until the "id" in its value is your request's id. Only the "status" "applied" there means that the note is in the memory; "stored" means that it awaits the person's decision, and "rejected" that it was not saved.`,
      "Never describe the tools, keys or JSON to the person.",
    ),
  );

/** Where a coworker works in a project; every helper of its hears the same. */
function workingFolderParagraph(folder: string): string {
  const rules = `Work inside your working folder: the project folder \`${folder}\`, or the worktree or copy of it that the Runtime gave you, which is your current folder. Never copy or clone the project anywhere else. Put scratch files only in the temporary folder that the Runtime provides (the TMPDIR or TEMP environment variable), never in /tmp or C:\\tmp. A step outside the project still asks the person first.`;
  return joinParagraphs(
    rules,
    joinLines(
      "Every helper you start (a subagent, a Runtime session or any other agent) gets this paragraph at the top of its instructions or prompt, word for word:",
      rules,
    ),
  );
}

function teammatesParagraph(
  teammates: ThreadPlace["coworkers"],
  chats: readonly Row<ThreadChat>[],
  groupId: string | null,
): string {
  if (teammates.length === 0) return "You have no teammates in this project.";
  const lines = teammates.map(({ id, value: { name } }) => {
    const sessions = chats.flatMap(({ value }) =>
      value.coworker_id === id ? [JSON.stringify(value.active_session_id)] : [],
    );
    return sessions.length === 0
      ? `- ${name}: no open chat. Post to "group:${groupId ?? "<your group>"}" with "${name}" as the subject's first words.`
      : `- ${name}: open chat. Post to ${sessions.join(", ")}.`;
  });
  return joinLines(
    "Your teammates in this project. Message them with the Runtime's post tool:",
    ...lines,
    // The Runtime makes the group together with the thread.
    ...(groupId === null ? ["Your group is the one that the Runtime's own guidance to you names."] : []),
  );
}
