import type { UploadedReference } from "../records/attachment";
import type { Coworker } from "../records/coworker";
import type { HardLimit } from "../records/hard-limit";
import { limitsAsTold, limitsTextOrNone } from "../records/limits-told";
import type { Thread } from "../records/thread";
import type { SessionMode } from "../runtime/protocol/enums";
import type { ModelOptions } from "../runtime/protocol/model-options";
import type { SpawnArguments } from "../runtime/protocol/tools/sessions";
import { assembleInstructions, type InstructionFacts, type StartPlace } from "./instructions/assemble";
import { ownPaths } from "./own-files";

// How a coworker's chat starts: the request for its session, with all that the coworker is told. The person's page starts
// chats, and the Runtime does by itself. Both gather the facts alone: what follows from them is decided here.

/** The message with which the chat begins. */
export interface FirstMessage {
  /** Null starts the session without it. */
  readonly text: string | null;
  /** What the person typed of it; absent where somebody else wrote it. */
  readonly personText?: string;
  /** Names the message for life. */
  readonly key?: string;
  readonly title: string;
  readonly kind?: "brainstorm" | undefined;
  /** Mivo wrote it, not the person. */
  readonly isAppOwned?: boolean | undefined;
  /** The trained task that it runs. */
  readonly taskId?: string | null | undefined;
  readonly attachments?: readonly UploadedReference[] | undefined;
}

/** What is the coworker's own at the moment of the start. */
export interface OwnFacts {
  readonly coworker: {
    readonly id: string;
    readonly value: Pick<Coworker, "name" | "instructions" | "personal_group_id">;
  };
  /** The texts of `TOLD_FILES`; "" for one that is not there. */
  readonly files: readonly string[];
  /** Its folder; null on a host where only the Runtime finds it. */
  readonly folder: string | null;
  /** The folders of its skills; null where the Runtime names none. */
  readonly skillFolders: readonly string[] | null;
  /** The limits that bind it where it will work, in telling order. */
  readonly limits: readonly { readonly id: string; readonly value: HardLimit }[];
  /** What files say of those that are in words only. */
  readonly standards: readonly string[];
}

export interface StartFacts extends OwnFacts, Pick<InstructionFacts, "tasks" | "person" | "briefing"> {
  readonly place: StartPlace;
  readonly message: FirstMessage;
  /** The chat that a folder was prepared for, where there is one. */
  readonly chatId: string | null;
  /** However often the start is tried, one session comes of its key. */
  readonly key: string;
  readonly mode: SessionMode;
  /** The AI app and its model; null leaves the choice to the Runtime. */
  readonly engine: string | null;
  readonly model: string | null;
  readonly options?: ModelOptions;
  /** The person talks with it about a change of itself. */
  readonly isChange?: boolean;
}

export function chatStart(facts: StartFacts): SpawnArguments {
  const { coworker, folder, skillFolders, limits, standards, place, chatId, key, mode } = facts;
  const { engine, model, options: { effort_level, context_size, fast } = {}, isChange } = facts;
  const projectId = place.kind === "thread" ? place.project.id : place.projectId;
  const limitsText = limitsAsTold(limits, standards, projectId, isChange);
  const groupId = groupOf(place, coworker.value.personal_group_id);
  return {
    cwd: place.kind === "thread" ? place.project.value.folder : place.folder,
    key,
    ...(chatId !== null && { scratch_chat_id: chatId }),
    ...(groupId !== undefined && { group_id: groupId }),
    ...(folder === null
      ? { coworker_id: coworker.id, ...(projectId !== null && { project_id: projectId }) }
      : ownPaths(folder, limits)),
    ...(skillFolders && { skill_dirs: skillFolders }),
    mode,
    isolation: "shared",
    deliver: "push",
    ...(engine !== null && { harness: engine }),
    ...(model === null ? { model_tier: "mid" } : { model }),
    ...(effort_level !== undefined && { effort_level }),
    ...(context_size !== undefined && { context_size }),
    ...(fast !== undefined && { fast }),
    instructions: assembleInstructions({ ...facts, limits: limitsText }),
    ...firstDeliveryFields(facts.message, {
      coworker_id: coworker.id,
      project_id: projectId,
      thread_id: place.kind === "thread" ? place.threadId : null,
      limit_context: limitsTextOrNone(limitsText),
      ...(projectId === null && place.kind === "folder" && { folder: place.folder }),
    }),
  };
}

/** A new thread gets a group of its own, and so does a coworker with its first chat outside projects. */
function groupOf(place: StartPlace, personalGroup: string | undefined): Thread["group_id"] | undefined {
  if (place.kind === "thread") return place.thread?.group_id;
  return place.projectId === null ? personalGroup : undefined;
}

type ChatPlace = Pick<
  NonNullable<SpawnArguments["first_delivery"]>,
  "coworker_id" | "project_id" | "thread_id" | "limit_context" | "folder"
>;

/** How the first message goes out together with the start of its session. */
function firstDeliveryFields(
  { text, personText, key, title, kind, isAppOwned, taskId, attachments }: FirstMessage,
  place: ChatPlace,
): Pick<SpawnArguments, "first_delivery" | "history_content" | "attachments"> {
  return {
    first_delivery: {
      ...place,
      message: text,
      title,
      ...(kind && { kind }),
      ...(key !== undefined && { message_key: key }),
      ...(isAppOwned && { first_message_app_owned: true }),
      ...(taskId && { trained_task_id: taskId }),
    },
    ...(text !== null && {
      ...(personText !== undefined && { history_content: { origin: "person", text: personText } }),
      ...(attachments?.length && { attachments }),
    }),
  };
}
