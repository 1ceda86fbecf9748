import { sentDraftOf } from "@mivo/shared/records/draft";
import { appendSharedDocuments } from "@mivo/shared/runtime/protocol/shared-documents";
import { type Draft, uploadsOfDraft } from "../../../stores/draft";
import { currentDraft, draftIds } from "../../../stores/drafts";
import { findChat, findCoworker, findThread, getChats } from "../../../stores/records";
import { useSentFrom } from "../../../stores/sent-drafts";
import type { PassedOnMessage } from "../../transcript/model/timeline";

// A teammate's own chat shows only what they do. What the person writes there for others would vanish from their sight, so
// the draft that kept it on its way stays.

/** The chat in which the thread is read that a chat belongs to; null where that is the chat itself, or there is none. */
function leadChatOf(chatId: string): string | null {
  const threadId = findChat(chatId)?.value.thread_id;
  const leadId = findThread(threadId)?.value.lead_coworker_id;
  const lead = getChats().find(({ value }) => value.thread_id === threadId && value.coworker_id === leadId);
  return lead && lead.id !== chatId ? lead.id : null;
}

/** What a message leaves behind in its chat once these have it; null where it stands there anyway. */
export const passedOn = (chatId: string, coworkerIds: readonly string[]): Draft["arrived"] =>
  leadChatOf(chatId) === null || coworkerIds.includes(findChat(chatId)?.value.coworker_id ?? "")
    ? null
    : { at: Date.now(), names: coworkerIds.flatMap((id) => findCoworker(id)?.value.name ?? []) };

/** What the person has written in a chat for others of its thread. */
export function passedOnIn(chatId: string): readonly PassedOnMessage[] {
  const drafts = [...draftIds()].filter(
    (id) => sentDraftOf(id)?.place === chatId && currentDraft(id).arrived,
  );
  const leadChatId = drafts.length > 0 ? leadChatOf(chatId) : null;
  return leadChatId === null ? [] : drafts.flatMap((id) => entryOf(id, leadChatId));
}

function entryOf(draftId: string, leadChatId: string): readonly PassedOnMessage[] {
  const { key = "" } = sentDraftOf(draftId) ?? {};
  const { arrived, text, attachments } = currentDraft(draftId);
  if (!arrived) return [];
  const personText = text.trim();
  const targets = attachments.map(({ target }) => target);
  const uploads = uploadsOfDraft(attachments);
  const message = {
    id: 0,
    key,
    text: appendSharedDocuments(personText, targets),
    personText,
    ...(uploads.length > 0 && { attachments: uploads }),
  };
  return [{ type: "passedOn", key, ...arrived, message, leadChatId }];
}

export const usePassedOn = (chatId: string): readonly PassedOnMessage[] => useSentFrom(chatId, passedOnIn);
