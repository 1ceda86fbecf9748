import type { Chat } from "@mivo/shared/records/chat";
import type { LimitChange } from "@mivo/shared/records/limit-change";
import { findHardLimit } from "../../stores/records";

/** What a card says of the limits that are to change, one after the other; null where there is none. */
export type ShownLimits = NonNullable<Chat["limit_proposal_before"]>;
type ShownLimit = ShownLimits[number];

const isSame = (one: ShownLimit, other: ShownLimit): boolean =>
  one?.text === other?.text && (one?.mode ?? "enforced") === (other?.mode ?? "enforced");

/** What becomes of the limit `shown`. */
function changed(change: LimitChange, shown: ShownLimit): ShownLimit {
  if (change.kind === "remove") return null;
  const text = change.kind === "mode-change" ? shown?.text : change.text;
  return text === undefined ? null : { text, mode: change.mode ?? shown?.mode };
}

/** Whether the change is still about the limit that its card shows. An earlier try may have made it already. */
export const isAsShown = (change: LimitChange, shown: ShownLimit, now: ShownLimit): boolean =>
  change.kind === "add" || isSame(now, shown) || isSame(now, changed(change, shown));

export function limitNow(change: LimitChange): ShownLimit {
  const limit = change.kind === "add" ? undefined : findHardLimit(change.id);
  return limit?.value ?? null;
}
