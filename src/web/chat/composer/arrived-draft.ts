import { useEffect } from "react";
import { appendToDraft, clearArrived, newChatDraftKey, useUnconfirmedKey } from "../../stores/drafts";
import { useSessionLogs } from "../../stores/session-events";
import { startsUnderway } from "../../stores/underway";
import type { OpenChat } from "../open/open-chat";
import { readSession } from "../transcript/model/turns";
import type { Recipient } from "./recipients";

/**
 * A page that was lost could not clear what it had sent: its message goes from the composer once everybody has it for whom
 * it is. Until then it stays; sent again, it reaches only those who lack it.
 */
export function useArrivedDraft({ draft, history }: OpenChat, recipients: readonly Recipient[]): void {
  const key = useUnconfirmedKey(draft.id);
  const ids = key === null ? [] : recipients.flatMap(({ sessionIds }) => sessionIds);
  const logs = useSessionLogs(ids);
  const isSaid = (id: string) => {
    const log = logs[ids.indexOf(id)];
    return key !== null && log !== undefined && readSession(log).messages.get(key)?.event !== undefined;
  };
  const hasArrived =
    ids.length > 0 &&
    history.ready &&
    recipients.every(
      ({ sessionIds, status }) =>
        status?.pending?.some((pending) => pending.key === key) || sessionIds.some(isSaid),
    );
  useEffect(() => {
    if (hasArrived && key !== null) clearArrived(draft.id, key);
  }, [hasArrived, draft, key]);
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
