/** Lets what belongs to a component begin before that is drawn: the component then takes it over. */
export function createHeadStart<Args extends readonly unknown[]>(start: (...args: Args) => () => void) {
  let begun: { readonly key: string; readonly stop: () => void } | null = null;
  const drop = () => {
    begun?.stop();
    begun = null;
  };
  return {
    begin(...args: Args): void {
      drop();
      begun = { key: JSON.stringify(args), stop: start(...args) };
    },
    /** Goes on with what was begun for the same, or else starts; gives what stops it. */
    takeOver(...args: Args): () => void {
      if (begun?.key === JSON.stringify(args)) {
        const { stop } = begun;
        begun = null;
        return stop;
      }
      drop();
      return start(...args);
    },
    /** Stops what nobody took over. */
    drop,
  };
}
