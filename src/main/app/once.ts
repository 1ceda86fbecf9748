/** Something that happens once. */
export interface Once {
  readonly happened: Promise<void>;
  readonly tell: () => void;
}

export function createOnce(): Once {
  let tell = () => {};
  const happened = new Promise<void>((resolve) => {
    tell = resolve;
  });
  return { happened, tell };
}
