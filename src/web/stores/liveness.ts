import { useCallback, useEffect, useRef } from "react";
import { onAppDataReset } from "./lifecycle";

let resets = 0;
onAppDataReset(() => {
  resets += 1;
});

/**
 * Gives a function that begins something: the answer to it still matters while the check that it returns says so. It
 * does not after the screen went away, nor for another account's data.
 */
export function useLiveness(): () => () => boolean {
  const screen = useRef<object | null>(null);
  useEffect(() => {
    screen.current = {};
    return () => {
      screen.current = null;
    };
  }, []);
  return useCallback(() => {
    const begun = { screen: screen.current, resets };
    return () => begun.screen !== null && begun.screen === screen.current && begun.resets === resets;
  }, []);
}
