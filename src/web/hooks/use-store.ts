import type { ReadableStore } from "@mivo/shared/stores/external-store";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { useMemo, useSyncExternalStore } from "react";

/** The store's value; the view is drawn again with each new one. */
export function useStore<T>(store: ReadableStore<T>): T {
  return useSyncExternalStore(store.subscribe, store.getSnapshot);
}

/**
 * What `select` takes from the store's value; the view is drawn again only when that holds other data than
 * before. Keep `select` itself the same where the selection's identity matters to others.
 */
export function useStoreSelector<T, S>(store: ReadableStore<T>, select: (value: T) => S): S {
  const getSelection = useMemo(() => stableSelection(store.getSnapshot, select), [store, select]);
  return useSyncExternalStore(store.subscribe, getSelection);
}

/** Selects once per value, and gives the earlier selection again while it holds the same data. */
export function stableSelection<T, S>(getValue: () => T, select: (value: T) => S): () => S {
  let last: { readonly value: T; readonly selection: S } | undefined;
  return () => {
    const value = getValue();
    if (last && Object.is(last.value, value)) return last.selection;
    const next = select(value);
    const selection = last && structurallyEqual(last.selection, next) ? last.selection : next;
    last = { value, selection };
    return selection;
  };
}
