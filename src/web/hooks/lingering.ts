import { useEffect, useState } from "react";

/** The last value for a moment after there is none, so that what comes back at once never left. */
export function useLingering<Value extends object>(value: Value | null, ms: number): Value | null {
  const [kept, setKept] = useState(value);
  if (value && value !== kept) setKept(value);
  useEffect(() => {
    if (value) return;
    const timer = setTimeout(() => setKept(null), ms);
    return () => clearTimeout(timer);
  }, [value, ms]);
  return value ?? kept;
}
