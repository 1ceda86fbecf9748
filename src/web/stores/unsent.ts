import { useState } from "react";
import { onAppDataReset } from "./lifecycle";

/** What was written in a dialog that was closed before it was sent or cancelled: Escape is quickly pressed. */
const unsent = new Map<string, unknown>();
onAppDataReset(() => unsent.clear());

/** Keeps what is written in a dialog for when it is opened again for the same thing; undefined forgets it. */
export function keepUnsent<Value>(key: string, value: Value | undefined): void {
  if (value === undefined) unsent.delete(key);
  else unsent.set(key, value);
}

/** Keys name the dialog first, so that each finds only what it kept itself. */
export const unsentOf = <Value>(key: string): Value | undefined => unsent.get(key) as Value | undefined;

/** A text that outlives its dialog until it is forgotten. */
export function useUnsentText(key: string, start: string) {
  const [written, setWritten] = useState(() => unsentOf<string>(key) ?? start);
  const write = (next: string) => {
    keepUnsent(key, next);
    setWritten(next);
  };
  return { written, write, forget: () => keepUnsent(key, undefined) };
}
