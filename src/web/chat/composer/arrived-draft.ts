import { useEffect } from "react";
import { clearArrived, useSendKey } from "../../stores/drafts";
import type { OpenChat } from "../open/open-chat";
import { readSession } from "../transcript/model/turns";

/** A page that was lost could not clear what it had sent: its message goes from the composer once the chat shows it. */
export function useArrivedDraft({ draft, history, source }: OpenChat): void {
  const key = useSendKey(draft.id);
  const { events, segments, status } = source;
  const hasArrived =
    key !== null &&
    history.ready &&
    (status?.pending?.some((pending) => pending.key === key) ||
      (segments?.map((segment) => segment.events) ?? [events]).some(
        (log) => readSession(log).messages.get(key)?.event !== undefined,
      ));
  useEffect(() => {
    if (hasArrived) clearArrived(draft.id, key);
  }, [hasArrived, draft, key]);
}
