interface Listed {
  readonly id: string;
  readonly created_at?: number;
}

/** The coworker with this id, or else the one that has been there longest. */
export function pickCoworker<T extends Listed>(
  coworkers: readonly T[],
  id: string | null = null,
): T | undefined {
  const age = ({ created_at }: Listed) => created_at ?? Number.POSITIVE_INFINITY;
  return (
    coworkers.find((coworker) => coworker.id === id) ??
    // Two that are both new have no difference to sort by.
    coworkers.toSorted((one, other) =>
      age(one) === age(other) ? (one.id < other.id ? -1 : 1) : age(one) - age(other),
    )[0]
  );
}
