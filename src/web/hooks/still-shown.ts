import { type RefObject, useEffect, useRef } from "react";

/** Whether the view that calls this is still on the screen, for work that may outlast it. */
export function useStillShown(): RefObject<boolean> {
  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  return isShown;
}
