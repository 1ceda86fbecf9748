import { useEffectEvent, useLayoutEffect, useRef } from "react";
import { focusElement, isFocusLost } from "./focus";

/** Where one look of a place gives way to another, focus would get lost with the old controls: it goes on to `next`. */
export function useKeptFocus(look: unknown, next: () => HTMLElement | null | undefined): void {
  const shown = useRef(look);
  const goOn = useEffectEvent(() => focusElement(next()));
  useLayoutEffect(() => {
    if (shown.current === look) return;
    shown.current = look;
    if (isFocusLost()) goOn();
  }, [look]);
}
