import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { isInstruction } from "@mivo/shared/runtime/protocol/message-author";
import { isRestartError } from "../../../stores/session-status";
import type { EndingItem } from "./model";
import { messageEchoMatcher } from "./turn-errors";

type Ending = Pick<EndingItem, "seq" | "cause" | "begun"> & { readonly source: SessionEvent };

/** Where a message of the person got no answer, or not all of one. Work that goes on after an error is not over. */
export function turnEndings(events: readonly SessionEvent[]): readonly Ending[] {
  const endings: Ending[] = [];
  let last: Ending | null = null;
  let work: SessionEvent[] = [];
  /** What the person wanted done in place of what they refused; that refusal is told already. */
  let instead: string | null = null;
  /** Nobody wrote anything that could miss its answer. */
  let isMivos = false;
  for (const event of events) {
    if (event.type === "permission_resolved") instead = event.payload.instead;
    if (event.type === "user_message") {
      if (last && !(last.cause === "steered" && event.payload.text === instead)) endings.push(last);
      last = null;
      work = [];
      isMivos = isInstruction(event.payload);
    } else if (event.type === "text" || event.type === "tool_call") {
      last = null;
      work.push(event);
    }
    const cause = causeOf(event);
    const begun = cause !== null && hasBegun(work, event);
    if (cause && (begun || !isMivos)) last = { source: event, seq: event.seq, cause, begun };
  }
  // An interruption says nothing until the message is there that caused it.
  return last && last.cause !== "steered" ? [...endings, last] : endings;
}

function causeOf(event: SessionEvent): EndingItem["cause"] | null {
  switch (event.type) {
    case "rate_limited":
      return "limit";
    case "login_required":
      return "signedOut";
    case "error":
      return isRestartError(event) ? "restart" : "failed";
    case "interrupted":
      return event.payload.reason === "interrupt" ? "steered" : null;
    default:
      return null;
  }
}

/** Some AI apps write why they cannot go on as if it were their answer. */
function hasBegun(work: readonly SessionEvent[], { payload }: SessionEvent): boolean {
  const repeatsReason = "message" in payload ? messageEchoMatcher(payload.message ?? "") : () => false;
  return work.some((event) => event.type !== "text" || !repeatsReason(event.payload.text));
}
