import { useCallback, useInsertionEffect, useRef } from "react";

/** One function for the life of the view, which runs what the view was last drawn with. Not for use while drawing. */
export function useStableCallback<Arguments extends readonly unknown[], Result>(
  callback: (...args: Arguments) => Result,
): (...args: Arguments) => Result {
  const latest = useRef(callback);
  useInsertionEffect(() => {
    latest.current = callback;
  });
  return useCallback((...args) => latest.current(...args), []);
}
