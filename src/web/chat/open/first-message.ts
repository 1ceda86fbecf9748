import type { Chat } from "@mivo/shared/records/chat";
import { sentWords, shownText } from "@mivo/shared/runtime/protocol/message-words";
import { useMemo } from "react";
import type { MessageAttachments } from "../transcript/model/model";

export interface FirstMessage {
  readonly firstMessage?: string;
  /** While it is on its way. */
  readonly firstMessageKey?: string;
  /** The person's own words, where the message also names documents. */
  readonly firstPersonText?: string;
  readonly firstAttachments?: MessageAttachments;
  /** The application wrote it, which is nothing to show. */
  readonly firstMessageAppOwned?: true;
}

type FirstMessageFields = Pick<
  Chat,
  | "pending_first_message"
  | "pending_first_message_key"
  | "pending_first_attachments"
  | "first_message"
  | "first_message_app_owned"
  | "scheduled_for"
  | "started_by_message_id"
>;

type ChatBeginning = Pick<Chat, "first_message_app_owned" | "scheduled_for" | "started_by_message_id">;

/** Whether Mivo itself wrote the message with which the chat began. */
export const isBegunByApp = (chat: ChatBeginning): boolean =>
  chat.first_message_app_owned === true && chat.scheduled_for === null && chat.started_by_message_id === null;

export function chatFirstMessage(chat: FirstMessageFields | null | undefined): FirstMessage {
  if (!chat) return {};
  return {
    ...shownFirstMessage(chat),
    ...(chat.pending_first_message_key !== undefined && { firstMessageKey: chat.pending_first_message_key }),
    ...(isBegunByApp(chat) && { firstMessageAppOwned: true }),
  };
}

function shownFirstMessage(chat: FirstMessageFields) {
  const { pending_first_message, pending_first_attachments: uploads = [], first_message } = chat;
  const pending = shownText({ text: pending_first_message ?? "" });
  const { text, targets } = sentWords({ text: pending, person_text: first_message ?? "" });
  if (targets.length > 0) {
    // The record does not say which name is whose, unless every one is an upload's.
    const areUploads = uploads.length === targets.length;
    const firstAttachments = uploads.map((upload, index) => ({
      ...upload,
      media_type: "",
      name: targets[index] ?? "",
    }));
    return { firstMessage: pending, firstPersonText: text, ...(areUploads && { firstAttachments }) };
  }
  return first_message === null ? {} : { firstMessage: shownText({ text: first_message }) };
}

export const useFirstMessage = (chat: FirstMessageFields | null | undefined): FirstMessage =>
  useMemo(() => chatFirstMessage(chat), [chat]);
