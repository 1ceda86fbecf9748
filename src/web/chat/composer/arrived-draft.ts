import { useEffect } from "react";
import { appendToDraft, clearArrived, newChatDraftKey, useUnconfirmedKey } from "../../stores/drafts";
import { startsUnderway } from "../../stores/underway";
import type { OpenChat } from "../open/open-chat";
import { readSession } from "../transcript/model/turns";
import { namedIn } from "./mentions";

/**
 * A page that was lost could not clear what it had sent: its message goes from the composer once the chat shows it. One
 * that is for others too stays, since they may not have it; sent again, it reaches only them.
 */
export function useArrivedDraft({ chat, draft, history, source }: OpenChat): void {
  const key = useUnconfirmedKey(draft.id);
  const coworkerId = chat?.coworker_id;
  const { events, segments, status } = source;
  const hasArrived =
    key !== null &&
    history.ready &&
    (status?.pending?.some((pending) => pending.key === key) ||
      (segments?.map((segment) => segment.events) ?? [events]).some(
        (log) => readSession(log).messages.get(key)?.event !== undefined,
      ));
  useEffect(() => {
    const isForOthers = () => namedIn(draft.read()).some((id) => id !== coworkerId);
    if (hasArrived && !isForOthers()) clearArrived(draft.id, key);
  }, [hasArrived, draft, key, coworkerId]);
}

/** A thread may have begun just before the page was lost, with nobody in it who has its first message yet. */
export function useBeginningDraft({ chatId, chat }: Pick<OpenChat, "chatId" | "chat">): void {
  const { thread_id: threadId = null, project_id, first_message } = chat ?? {};
  const draftId = newChatDraftKey(project_id ?? "", "");
  // The thread is called by the key of the message that it began with.
  const isLeft = useUnconfirmedKey(draftId) === threadId && threadId !== null && first_message === null;
  useEffect(() => {
    if (isLeft && !startsUnderway.get(draftId)) void appendToDraft(draftId, chatId);
  }, [isLeft, draftId, chatId]);
}
