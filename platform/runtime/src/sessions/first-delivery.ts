import type { UploadedReference } from "@mivo/shared/records/attachment";
import { type Chat, ChatSchema, type HistoryEvent, type NewChat } from "@mivo/shared/records/chat";
import { keptFirstMessage } from "@mivo/shared/records/first-message";
import { parseOwnerScopedKey } from "@mivo/shared/records/owner-scope";
import { cutSessionTitle } from "@mivo/shared/runtime/protocol/ids";
import type { FirstDelivery, SpawnRequest } from "@mivo/shared/runtime/protocol/tools/sessions";
import type { MessageFile } from "../attachments/attachments";
import type { RuntimeContext } from "../context";
import { refuse } from "../refusal";
import type { Outgoing } from "./outbox";
import type { ChatOccasion } from "./sessions";

export function ownerOf(scope = "") {
  const [organization_id = null, user_id = null] = parseOwnerScopedKey("settings", scope) ?? [];
  return { organization_id, user_id };
}

function withoutDelivery(chat: Chat): Chat {
  const {
    pending_first_attachments: _attachments,
    first_delivery_state: _state,
    first_delivery_resets_at: _resets,
    ...rest
  } = chat;
  return { ...rest, pending_first_message: null };
}

type FirstMessage = Pick<Outgoing, "key" | "text" | "personText" | "attachments">;

const referenceTo = ({ kind, attachment_id }: MessageFile): UploadedReference => ({ kind, attachment_id });

type ModelChange = Extract<HistoryEvent, { readonly kind: "model_changed" }>;

export type FirstDeliveries = ReturnType<typeof createFirstDeliveries>;

/** Keeps the chat around a session, and its first message for as long as its AI app has no quota for that. */
export function createFirstDeliveries({ records, now }: Pick<RuntimeContext, "records" | "now">) {
  const changeChat = (id: string, change: (chat: Chat) => Chat) => records.change("chats", id, change);

  /** The chats of a thread, and those of a coworker outside projects, share a group. */
  function joinGroup(delivery: FirstDelivery, group_id: string, owner: ReturnType<typeof ownerOf>): void {
    const { thread_id, project_id, coworker_id, title } = delivery;
    if (thread_id !== null && project_id !== null) {
      if (records.get("threads", thread_id)) return;
      records.write("threads", thread_id, {
        version: 1,
        ...owner,
        project_id,
        lead_coworker_id: coworker_id,
        group_id,
        title: cutSessionTitle(title),
        archived: false,
        last_read_at: null,
      });
    } else if (project_id === null) {
      records.change("coworkers", coworker_id, (coworker) =>
        coworker.personal_group_id === undefined ? { ...coworker, personal_group_id: group_id } : coworker,
      );
    }
  }

  const waitsUntil = (id: string): number | null =>
    records.read("chats", id)?.value?.first_delivery_resets_at ?? null;

  /** The chosen AI app has used up its quota: the message waits until then. */
  const wait = (id: string, resetsAt: number) =>
    changeChat(id, (chat) => ({
      ...chat,
      first_delivery_state: "quota",
      first_delivery_resets_at: resetsAt,
    }));

  /** Keeps the message in the record until the AI app has quota for it again. */
  function hold(id: string, { key, text, attachments }: FirstMessage, resetsAt: number): void {
    changeChat(id, (chat) => ({
      ...chat,
      pending_first_message: keptFirstMessage(text),
      pending_first_message_key: key,
      ...(attachments.length > 0 && { pending_first_attachments: attachments.map(referenceTo) }),
    }));
    wait(id, resetsAt);
  }

  return {
    /** Writes the chat of a new session. Refuses with `invalid_params` what cannot be one. */
    begin(
      id: string,
      group_id: string,
      request: SpawnRequest,
      { run, message_id, change }: ChatOccasion = {},
    ): void {
      const delivery = request.first_delivery;
      if (!delivery) return;
      const owner = ownerOf(request.app_scope);
      const { message, limit_context: limits } = delivery;
      const history = request.history_content;
      const shown = (history?.origin === "person" ? history.text : message) || null;
      const made: NewChat = {
        version: 1,
        ...owner,
        active_session_id: id,
        session_ids: [id],
        pending_continuation: null,
        project_id: delivery.project_id,
        thread_id: delivery.thread_id,
        coworker_id: delivery.coworker_id,
        ...(delivery.project_id === null ? { folder: delivery.folder ?? request.cwd } : {}),
        ...(delivery.kind ? { kind: delivery.kind } : {}),
        title: cutSessionTitle(delivery.title),
        archived: false,
        ...(typeof limits === "string"
          ? { limit_context: { delivered: limits, current: limits, submission: null } }
          : {}),
        trained_task_id: delivery.trained_task_id ?? null,
        ...(run && { scheduled_for: run.scheduled_for, ran_late: run.ran_late }),
        ...(message_id !== undefined && { started_by_message_id: message_id }),
        ...(change && { training: "change", change_context: change }),
        first_message: shown && keptFirstMessage(shown),
        // Whoever sent it knows it by that before the log tells of it.
        ...(shown !== null && { pending_first_message_key: delivery.message_key }),
        ...(delivery.first_message_app_owned ? { first_message_app_owned: true } : {}),
        first_delivery_accepted_at: now(),
      };
      const chat = ChatSchema.safeParse(made);
      if (!chat.success) {
        const issues = chat.error.issues.map(({ path, message: problem }) => ({ path, message: problem }));
        refuse("invalid_params", "The first delivery makes no chat", { issues });
      }
      records.write("chats", id, chat.data);
      joinGroup(delivery, group_id, owner);
    },

    hold,

    /** Another AI app gets the message, as soon as that has quota. */
    handOver(id: string, resetsAt: number | null): void {
      changeChat(id, ({ first_delivery_state: _state, first_delivery_resets_at: _resets, ...chat }) => ({
        ...chat,
        first_delivery_handoff: true,
      }));
      if (resetsAt !== null) wait(id, resetsAt);
    },

    /** The chat is as one that begins with `next`, which waits in the place of the first message, or without any. */
    takeBack(id: string, next: FirstMessage | null): void {
      const resetsAt = waitsUntil(id);
      changeChat(id, ({ pending_first_message_key: _key, ...chat }) => ({
        ...withoutDelivery(chat),
        first_message: next && keptFirstMessage(next.personText ?? next.text),
      }));
      if (next && resetsAt !== null) hold(id, next, resetsAt);
    },

    waitsUntil,

    /** Marks in the chat from where on another model answers. */
    noteModel(chatId: string, change: Omit<ModelChange, "kind">): void {
      const isReplaced = ({ kind, session_id, after_seq }: HistoryEvent) =>
        kind === "model_changed" && session_id === change.session_id && after_seq === change.after_seq;
      changeChat(chatId, (chat) => ({
        ...chat,
        history_events: [
          ...chat.history_events.filter((event) => !isReplaced(event)),
          { kind: "model_changed", ...change },
        ],
      }));
    },

    /** The session's log has the first message now, or a later one has gone out in its place. */
    settle(id: string): void {
      const chat = records.read("chats", id)?.value;
      if (chat && (chat.pending_first_message !== null || chat.first_delivery_state !== undefined))
        changeChat(id, withoutDelivery);
    },
  };
}
