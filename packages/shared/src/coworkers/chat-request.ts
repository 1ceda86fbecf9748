import type { UploadedReference } from "../records/attachment";
import type { ModelOptions } from "../runtime/protocol/model-options";
import type { SpawnArguments } from "../runtime/protocol/tools/sessions";

// Whoever has a coworker's chat begin, the person's page or the Runtime itself, only says with whom, where and with what.
// All that the coworker is told and may do by then, the Runtime finds out.

/** The message with which the chat begins. */
export interface FirstMessage {
  /** Null starts the session without it. */
  readonly text: string | null;
  /** What the person typed of it; absent where somebody else wrote it. */
  readonly personText?: string;
  readonly title: string;
  readonly kind?: "brainstorm" | undefined;
  /** Mivo wrote it, not the person. */
  readonly isAppOwned?: boolean | undefined;
  /** The trained task that it runs. */
  readonly taskId?: string | null | undefined;
  readonly attachments?: readonly UploadedReference[] | undefined;
}

/** With whom a chat is to begin, where, and with what. */
interface RequestedChat {
  readonly coworker_id: string;
  readonly project_id: string | null;
  /** The thread of the project that the coworker joins; the key, where the message begins one. */
  readonly thread_id: string | null;
  /** Names the message for life: however often the start is tried, one session comes of it. */
  readonly key: string;
  readonly message: FirstMessage;
  /** The AI app and its model; null leaves the choice to the Runtime. */
  readonly engine: string | null;
  readonly model: string | null;
  readonly options?: ModelOptions;
}

/** The call that has the chat begin. */
export function chatRequest({ key, message, engine, model, options = {}, ...place }: RequestedChat) {
  const { text, personText, title, kind, isAppOwned, taskId, attachments } = message;
  const { effort_level, context_size, fast } = options;
  return {
    key,
    ...(engine !== null && { harness: engine }),
    ...(model === null ? { model_tier: "mid" as const } : { model }),
    ...(effort_level !== undefined && { effort_level }),
    ...(context_size !== undefined && { context_size }),
    ...(fast !== undefined && { fast }),
    first_delivery: {
      coworker_id: place.coworker_id,
      project_id: place.project_id,
      thread_id: place.thread_id,
      message: text,
      message_key: key,
      title,
      ...(kind && { kind }),
      ...(isAppOwned && { first_message_app_owned: true as const }),
      ...(taskId && { trained_task_id: taskId }),
    },
    ...(text !== null && {
      ...(personText !== undefined && { history_content: { origin: "person" as const, text: personText } }),
      ...(attachments?.length && { attachments }),
    }),
  } satisfies SpawnArguments;
}
