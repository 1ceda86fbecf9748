import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { logReducer } from "./event-log";

export function isPersonCancel(event: SessionEvent | undefined): boolean {
  return (
    event?.type === "interrupted" && event.payload.reason === "cancel" && event.payload.origin === "person"
  );
}

export const isTurnEnd = (event: SessionEvent | undefined): boolean =>
  event?.type === "done" || isPersonCancel(event);

/** How many turns have ended. */
export const countDones = logReducer(0, (count, event) => (isTurnEnd(event) ? count + 1 : count));
