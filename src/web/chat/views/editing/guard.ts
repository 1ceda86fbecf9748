import { structurallyEqual } from "@mivo/shared/values/equality";
import { useEffect, useRef } from "react";
import { useStableCallback } from "../../../hooks/stable-callback";
import { addLeaveGuard, runUnlessGuarded } from "../../../router/leave-guards";
import { parseRoute } from "../../../router/parse-route";
import { navigate } from "../../../router/router";

/** Another passage of the same chat is no other place: what stands beside the chat stays. */
function placeOf(hash: string) {
  const route = parseRoute(hash);
  return route.name === "chat" ? route.sessionId : route;
}

/**
 * Keeps the person where they are while there is an unsaved edit. `ask` is given what to do if they want to leave all the
 * same: that gives the edit up, and then they get to where they wanted.
 */
export function useUnsavedViewGuard(
  dirty: boolean,
  cancel: () => void,
  ask: (leave: () => void) => void,
): void {
  /** What waits for the end of the edit. */
  const held = useRef<(() => void) | null>(null);
  const hold = useStableCallback((action: () => void) => {
    ask(() => {
      held.current = action;
      cancel();
    });
    return true;
  });
  useEffect(() => {
    if (!dirty) {
      const action = held.current;
      held.current = null;
      action?.();
      return;
    }
    const here = placeOf(window.location.hash);
    const removeGuard = addLeaveGuard(
      (hash) => !structurallyEqual(placeOf(hash), here) && hold(() => navigate(hash)),
      (action) => hold(() => runUnlessGuarded(action)),
    );
    const refuse = (event: BeforeUnloadEvent) => event.preventDefault();
    window.addEventListener("beforeunload", refuse);
    return () => {
      window.removeEventListener("beforeunload", refuse);
      removeGuard();
    };
  }, [dirty, hold]);
}
