/** Tells whoever listens that something happened. It keeps no value; an external store does. */
export interface Signal<Args extends readonly unknown[] = []> {
  /** Adds a listener (once, however often it is given) and returns its remover. */
  subscribe(listener: (...args: Args) => void): () => void;
  /** Calls every listener before it returns. */
  emit(...args: Args): void;
  /** Whether anybody listens. */
  isHeard(): boolean;
}

export function createSignal<Args extends readonly unknown[] = []>(): Signal<Args> {
  const listeners = new Set<(...args: Args) => void>();
  return {
    subscribe(listener) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    emit(...args) {
      // The live set: a listener removed before its turn is skipped, one added meanwhile is still called.
      for (const listener of listeners) listener(...args);
    },
    isHeard: () => listeners.size > 0,
  };
}
