import type { Row } from "../chat/delivery/start/planner";
import { pickCoworker } from "../coworkers/pick";

interface Coworker extends Row<"coworkers"> {
  readonly created_at?: number;
}

/** Who leads the project; null where the one who did is gone. */
export function projectLead<T extends Coworker>(
  { value: { lead_coworker_id: leadId } }: Pick<Row<"projects">, "value">,
  coworkers: readonly T[],
  firstId: string | null,
): T | null {
  const lead =
    leadId === undefined ? pickCoworker(coworkers, firstId) : coworkers.find(({ id }) => id === leadId);
  return lead ?? null;
}
