import type { Locale } from "../../i18n/locales";
import type { Chat } from "../../records/chat";
import type { Coworker } from "../../records/coworker";
import type { Project } from "../../records/project";
import type { Thread } from "../../records/thread";
import { withReplyLanguage } from "../../runtime/protocol/message-markers";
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
  LANGUAGE_NAMES,
  modeAndBrowserInstructions,
  projectCredentialsInstructions,
} from "./fixed-blocks";
import {
  OWN_SESSION_RULE,
  personalScheduleParagraph,
  projectScheduleParagraph,
  proposalRules,
  type SyncProviderName,
  syncFolderRules,
  type TrainedTaskRow,
  todoRequestParagraphs,
  trainedTaskSaveRules,
} from "./rules";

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

/** Where a coworker works. */
export type StartPlace =
  | {
      readonly kind: "folder";
      readonly folder: string;
      /** The service that keeps the folder in step with other computers. */
      readonly syncProvider: SyncProviderName | null;
      /** The project that the chat is about, though it does not work there. */
      readonly projectId: string | null;
    }
  | {
      readonly kind: "thread";
      readonly project: Row<Pick<Project, "folder">>;
      readonly threadId: string;
      /** Null for one that is about to begin, with the coworker as its lead. */
      readonly thread: Pick<Thread, "group_id" | "lead_coworker_id"> | null;
      /** The thread's chats. */
      readonly chats: readonly Row<ThreadChat>[];
      /** Who may take part. */
      readonly coworkers: readonly Row<Pick<Coworker, "name">>[];
      /** What the project's coworkers know. */
      readonly memory: string;
      /** What the project keeps secret, by name. */
      readonly secrets: { readonly names: readonly string[]; readonly signInNames: readonly string[] };
    };
type ThreadPlace = Extract<StartPlace, { readonly kind: "thread" }>;
type ThreadChat = Pick<Chat, "project_id" | "coworker_id" | "archived" | "active_session_id">;

export interface InstructionFacts {
  readonly coworker: Row<Pick<Coworker, "name" | "instructions">>;
  /** The texts of its own files. */
  readonly files: readonly string[];
  /** What it is told of its limits. */
  readonly limits: string;
  readonly tasks: readonly TrainedTaskRow[];
  readonly person: PersonSide;
  readonly place: StartPlace;
  /**
   * For a chat that begins by itself: why it does, or "". Its first message is not the person's own and says nothing of
   * their language. Null where the person starts the chat.
   */
  readonly briefing: string | null;
}

/** What a coworker's session is told at its start, in the order in which it reads it. */
export function assembleInstructions(facts: InstructionFacts): string {
  const { coworker, files, limits, tasks, person, place, briefing } = facts;
  const { locale, canChangeMode, viewsAvailable } = person;
  const thread = place.kind === "thread" ? place : null;
  const isForProject = thread !== null || (place.kind === "folder" && place.projectId !== null);
  const text = joinParagraphs(
    briefing ?? "",
    coworker.value.instructions ?? "",
    ...files.filter((file) => file.trim() !== ""),
    limits,
    ...(thread
      ? [
          projectMemoryRules(thread.memory),
          projectCredentialsInstructions(thread.secrets.names, thread.secrets.signInNames),
          workingFolderParagraph(thread.project.value.folder),
          teammatesParagraph(thread, coworker.id),
        ]
      : []),
    proposalRules,
    trainedTaskSaveRules(locale),
    (isForProject ? projectScheduleParagraph : personalScheduleParagraph)(coworker.id, tasks),
    todoRequestParagraphs(locale),
    modeAndBrowserInstructions(locale, canChangeMode),
    thread ? embeddedViewsInstructions(locale, viewsAvailable) : "",
    approvalLanguageInstructions(locale),
    place.kind === "folder" && place.syncProvider !== null ? syncFolderRules(place.syncProvider) : "",
    thread ? threadRoleLine(thread, coworker.value.name) : `You are ${coworker.value.name}.`,
  );
  return briefing === null ? text : withReplyLanguage(text, LANGUAGE_NAMES[locale]);
}

function threadRoleLine({ thread, coworkers }: ThreadPlace, name: string): string {
  if (!thread) return `You are ${name}, the lead of this thread.`;
  const leadId = thread.lead_coworker_id;
  const lead = coworkers.find(({ id }) => id === leadId)?.value.name ?? leadId;
  return `You are ${name} in this thread. Its lead is ${lead}.`;
}

/** What the coworkers of a project know, and how to add to it. */
const projectMemoryRules = (memory: string): string =>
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

function teammatesParagraph({ project, thread, chats, coworkers }: ThreadPlace, ownId: string): string {
  const teammates = coworkers.filter(({ id }) => id !== ownId);
  if (teammates.length === 0) return "You have no teammates in this project.";
  const openChats = chats.filter(({ value }) => value.project_id === project.id && !value.archived);
  const lines = teammates.map(({ id, value: { name } }) => {
    const sessions = openChats.flatMap(({ value }) =>
      value.coworker_id === id ? [JSON.stringify(value.active_session_id)] : [],
    );
    return sessions.length === 0
      ? `- ${name}: no open chat. Post to "group:${thread?.group_id ?? "<your group>"}" with "${name}" as the subject's first words.`
      : `- ${name}: open chat. Post to ${sessions.join(", ")}.`;
  });
  return joinLines(
    "Your teammates in this project. Message them with the Runtime's post tool:",
    ...lines,
    // The Runtime makes the group together with the thread.
    ...(thread ? [] : ["Your group is the one that the Runtime's own guidance to you names."]),
  );
}
