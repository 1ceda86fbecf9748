import type { HostEvents, PreventableEvent } from "../../../src/main/host";

export interface Emitter<Events extends { [Name in keyof Events]: unknown[] }> extends HostEvents<Events> {
  emit<Name extends keyof Events>(event: Name, ...args: Events[Name]): void;
  has(event: keyof Events): boolean;
}

/** What it tells, `next` tells too. */
export function createEmitter<Events extends { [Name in keyof Events]: unknown[] }>(
  next?: Emitter<Events>,
): Emitter<Events> {
  const listeners = new Map<keyof Events, Set<{ readonly call: (args: unknown[]) => void }>>();
  return {
    on<Name extends keyof Events>(event: Name, listener: (...args: Events[Name]) => void) {
      const entry = { call: (args: unknown[]) => listener(...(args as Events[Name])) };
      const heard = listeners.get(event) ?? new Set();
      listeners.set(event, heard.add(entry));
      return () => heard.delete(entry);
    },
    emit(event, ...args) {
      for (const { call } of [...(listeners.get(event) ?? [])]) call(args);
      next?.emit(event, ...args);
    },
    has: (event) => (listeners.get(event)?.size ?? 0) > 0,
  };
}

/** Lets listeners object to something; gives whether one did. */
export function ask(emit: (event: PreventableEvent) => void): boolean {
  let prevented = false;
  emit({
    preventDefault: () => {
      prevented = true;
    },
  });
  return prevented;
}
