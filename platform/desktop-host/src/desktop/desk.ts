import type { DeskState } from "../control/control-protocol";

/** What a person would see of the application beside its page, in one place that can be watched. */
export interface Desk {
  read(): DeskState;
  change(part: Partial<DeskState>): void;
  /** Called once for all changes of one turn. */
  onChange(listener: () => void): () => void;
}

export function createDesk(start: DeskState): Desk {
  const listeners = new Set<() => void>();
  let state = start;
  let announced = false;
  return {
    read: () => state,
    change(part) {
      state = { ...state, ...part };
      if (announced) return;
      announced = true;
      setImmediate(() => {
        announced = false;
        for (const listener of [...listeners]) listener();
      });
    },
    onChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
