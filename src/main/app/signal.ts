/** Something that happens once. */
export interface Signal {
  readonly happened: Promise<void>;
  readonly tell: () => void;
}

export function createSignal(): Signal {
  // The promise executor runs synchronously, so `tell` is already the resolver when it is
  // returned.
  let tell = () => {};
  const happened = new Promise<void>((resolve) => {
    tell = resolve;
  });
  return { happened, tell };
}
