import { createSignal } from "./signal";

/**
 * One observable value. Values are immutable snapshots: whoever changes one builds a new value and sets it,
 * so readers can compare snapshots by identity.
 */
export interface ExternalStore<T> {
  /** The identical object until the next `set`. */
  getSnapshot(): T;
  /** Adds a listener (once, however often it is given) and returns its remover. */
  subscribe(listener: () => void): () => void;
  /** Replaces the value and calls every listener before it returns, also when the value is the same. */
  set(next: T): void;
}

/** A store for those who only read it. */
export type ReadableStore<T> = Pick<ExternalStore<T>, "getSnapshot" | "subscribe">;

export function createExternalStore<T>(initial: T): ExternalStore<T> {
  let value = initial;
  const changed = createSignal();
  return {
    getSnapshot: () => value,
    subscribe: changed.subscribe,
    set(next) {
      value = next;
      changed.emit();
    },
  };
}

/** Sets one entry of a store that holds a map, or deletes it when the value is null. */
export function setStoreEntry<K, V>(store: ExternalStore<ReadonlyMap<K, V>>, key: K, value: V | null): void {
  const next = new Map(store.getSnapshot());
  if (value === null) next.delete(key);
  else next.set(key, value);
  store.set(next);
}
