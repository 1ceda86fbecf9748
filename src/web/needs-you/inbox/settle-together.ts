import { type NeedsThreadOutcome, needsYouTools } from "@mivo/shared/runtime/protocol/tools/needs-you";
import { currentRuntime } from "../../stores/current-runtime";
import type { BulkAction, BulkItem, InboxRow } from "./groups";

// Several things settled at once, with another try for what failed.

const TIMEOUT_MS = 125_000;

type BulkStatus = NeedsThreadOutcome["status"];
type BulkOutcomes = ReadonlyMap<string, BulkStatus>;

/** One choice of the person; whatever is tried again belongs to it. */
export interface BulkAttempt {
  readonly threadId: string;
  readonly action: BulkAction;
  readonly rows: readonly InboxRow[];
  /** By the item's id; null before the first answer. */
  readonly outcomes: BulkOutcomes | null;
  /** Of a call that got no answer: sent again it is the same call. */
  readonly key: string | null;
}

/** What goes out next: at first everything, then what is known to have failed. */
const itemsToSend = ({ rows, outcomes }: BulkAttempt): readonly BulkItem[] =>
  rows.flatMap(({ bulk }) =>
    bulk && (outcomes === null || outcomes.get(bulk.item.id) === "failed") ? [bulk.item] : [],
  );

export const canTryAgain = (attempt: BulkAttempt): boolean =>
  attempt.outcomes !== null && itemsToSend(attempt).length > 0;

/** Calls the Runtime once, and gives the attempt as it stands then. */
export async function settleTogether(attempt: BulkAttempt): Promise<BulkAttempt> {
  const items = itemsToSend(attempt);
  if (items.length === 0) return attempt;
  const { threadId: thread_id, action } = attempt;
  const key = attempt.key ?? crypto.randomUUID();
  const client = currentRuntime();
  const call = { thread_id, action, items, key };
  const reply =
    client && (await client.call(needsYouTools.needs_thread_action, call, { timeout: TIMEOUT_MS }));
  const outcomes: readonly NeedsThreadOutcome[] = reply?.ok
    ? reply.data.outcomes
    : items.map(({ id }) => ({ id, status: "failed" }));
  return {
    ...attempt,
    key: reply?.ok ? null : key,
    outcomes: new Map([
      ...(attempt.outcomes ?? []),
      ...outcomes.map(({ id, status }) => [id, status] as const),
    ]),
  };
}
