import { joinStops } from "@mivo/shared/stores/join-stops";
import { createSignal, type Signal } from "@mivo/shared/stores/signal";
import { sameElements } from "@mivo/shared/values/equality";
import { useCallback, useMemo, useSyncExternalStore } from "react";

/** Many values of one kind by id. Whoever listens to one id hears of no other. */
export interface KeyedStore<V> {
  get(id: string): V | undefined;
  /** Every value by id: the identical map until the next change. */
  getSnapshot(): ReadonlyMap<string, V>;
  /** Hears once of each change, and which values it changed. */
  subscribe(listener: (ids: readonly string[]) => void): () => void;
  subscribeTo(id: string, listener: () => void): () => void;
  /** Sets one value; undefined removes it. */
  set(id: string, value: V | undefined): void;
  /** Sets several values in one change. */
  setAll(changes: Iterable<readonly [id: string, value: V | undefined]>): void;
  clear(): void;
}

export function createKeyedStore<V>(): KeyedStore<V> {
  const values = new Map<string, V>();
  const anyChanged = createSignal<[ids: readonly string[]]>();
  const changedById = new Map<string, Signal>();
  let snapshot: ReadonlyMap<string, V> | null = null;

  function setAll(changes: Iterable<readonly [string, V | undefined]>) {
    const changed: string[] = [];
    for (const [id, value] of changes) {
      if (Object.is(values.get(id), value)) continue;
      if (value === undefined) values.delete(id);
      else values.set(id, value);
      changed.push(id);
    }
    if (changed.length === 0) return;
    snapshot = null;
    for (const id of changed) changedById.get(id)?.emit();
    anyChanged.emit(changed);
  }

  return {
    get: (id) => values.get(id),
    getSnapshot() {
      snapshot ??= new Map(values);
      return snapshot;
    },
    subscribe: anyChanged.subscribe,
    subscribeTo(id, listener) {
      const ofId = changedById.get(id) ?? createSignal();
      changedById.set(id, ofId);
      const unsubscribe = ofId.subscribe(listener);
      return () => {
        unsubscribe();
        if (!ofId.isHeard() && changedById.get(id) === ofId) changedById.delete(id);
      };
    },
    set: (id, value) => setAll([[id, value]]),
    setAll,
    clear: () => setAll([...values.keys()].map((id) => [id, undefined] as const)),
  };
}

const listenToNothing = () => () => {};

/** The value of one id; the view is drawn again when that value changes. Null reads nothing. */
export function useKeyedStore<V>(store: KeyedStore<V>, id: string | null): V | undefined {
  return useKeyedSelector(store, id, keepWhole);
}

const keepWhole = <V>(value: V | undefined) => value;

/** What `select` takes from the value of one id, a text or a number; the view is drawn again only when that changes. */
export function useKeyedSelector<V, S>(
  store: KeyedStore<V>,
  id: string | null,
  select: (value: V | undefined) => S,
): S {
  const subscribe = useCallback(
    (listener: () => void) => (id === null ? listenToNothing() : store.subscribeTo(id, listener)),
    [store, id],
  );
  return useSyncExternalStore(subscribe, () => select(id === null ? undefined : store.get(id)));
}

/** The values of several ids, in their order: the identical list until one of them changes. */
export function useKeyedValues<V>(store: KeyedStore<V>, ids: readonly string[]): readonly (V | undefined)[] {
  const joinedIds = ids.join();
  const [subscribe, getValues] = useMemo(() => {
    const own = joinedIds === "" ? [] : joinedIds.split(",");
    let last: readonly (V | undefined)[] = [];
    return [
      (listener: () => void) => {
        return joinStops(own.map((id) => store.subscribeTo(id, listener)));
      },
      () => {
        const values = own.map(store.get);
        if (!sameElements(values, last)) last = values;
        return last;
      },
    ] as const;
  }, [store, joinedIds]);
  return useSyncExternalStore(subscribe, getValues);
}
