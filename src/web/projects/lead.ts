import type { Row } from "../chat/delivery/start/planner";

interface Coworker extends Row<"coworkers"> {
  readonly created_at?: number;
}

/** Whom the person meets where nobody was named: their first coworker, or else the oldest. */
export function defaultCoworker<T extends Coworker>(
  coworkers: readonly T[],
  firstId: string | null,
): T | null {
  const byAge = coworkers.toSorted(
    (one, other) => (one.created_at ?? 0) - (other.created_at ?? 0) || (one.id < other.id ? -1 : 1),
  );
  return byAge.find(({ id }) => id === firstId) ?? byAge[0] ?? null;
}

/** Who leads the project; null where the one who did is gone. */
export function projectLead<T extends Coworker>(
  { value: { lead_coworker_id: leadId } }: Pick<Row<"projects">, "value">,
  coworkers: readonly T[],
  firstId: string | null,
): T | null {
  if (leadId === undefined) return defaultCoworker(coworkers, firstId);
  return coworkers.find(({ id }) => id === leadId) ?? null;
}
