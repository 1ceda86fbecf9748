import { useEffect } from "react";
import { clearArrived, useUnconfirmedKey } from "../../stores/drafts";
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
