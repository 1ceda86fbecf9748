import type { ReadableStore } from "@mivo/shared/stores/external-store";
import { createSignal } from "@mivo/shared/stores/signal";
import { type Schedule, scheduleTimeout } from "@mivo/shared/values/schedule";
import { useStore } from "../hooks/use-store";
import { getChatsView, subscribeChats } from "./records";
import { getSessionList, sessionStatusStore, subscribeSessionList } from "./sessions";

/** Nobody reads faster than that. */
const CALM_MS = 300;

/**
 * The same value, for whoever needs all of it and takes longer the more there is: the first change is told at once, those
 * of the next moment together.
 */
export function calmStore<T>(
  store: ReadableStore<T>,
  schedule: Schedule = scheduleTimeout,
): ReadableStore<T> {
  const changed = createSignal();
  let told: { readonly value: T } | null = null;
  let endRest: (() => void) | null = null;
  let leaveStore = () => {};

  function tell(): void {
    const value = store.getSnapshot();
    if (endRest || Object.is(told?.value, value)) return;
    told = { value };
    endRest = schedule(() => {
      endRest = null;
      tell();
    }, CALM_MS);
    changed.emit();
  }

  return {
    getSnapshot: () => (told ? told.value : store.getSnapshot()),
    subscribe(listener) {
      if (!changed.isHeard()) {
        told = { value: store.getSnapshot() };
        leaveStore = store.subscribe(tell);
      }
      const leave = changed.subscribe(listener);
      return () => {
        leave();
        if (changed.isHeard()) return;
        leaveStore();
        endRest?.();
        endRest = null;
        told = null;
      };
    },
  };
}

const calmChats = calmStore({ getSnapshot: getChatsView, subscribe: subscribeChats });
const calmSessionList = calmStore({ getSnapshot: getSessionList, subscribe: subscribeSessionList });

/** For screens that list everything: thousands of changes follow each other where a teammate with many chats is removed. */
export const useCalmChats = () => useStore(calmChats);
export const useCalmSessionList = () => useStore(calmSessionList);
export const calmStatusStore = calmStore(sessionStatusStore);
