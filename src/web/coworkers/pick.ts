import { byAge } from "@mivo/shared/records/record-meta";

interface Listed {
  readonly id: string;
  readonly created_at?: number;
}

/** The coworker with this id, or else the one that has been there longest. */
export function pickCoworker<T extends Listed>(
  coworkers: readonly T[],
  id: string | null = null,
): T | undefined {
  return coworkers.find((coworker) => coworker.id === id) ?? coworkers.toSorted(byAge)[0];
}
