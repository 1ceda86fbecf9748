import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";

/**
 * Gives the text field its focus back once it can be used again, unless the person turned to something else. The
 * returned reference is for an element around the field.
 */
export function useComposerFocus(disabled: boolean): RefObject<HTMLDivElement | null> {
  const box = useRef<HTMLDivElement>(null);
  const isHeld = useRef(false);

  useEffect(() => {
    const fieldOf = () => box.current?.querySelector("textarea") ?? null;
    const noteFocus = ({ target }: FocusEvent) => {
      isHeld.current = target === fieldOf();
    };
    const noteBlur = ({ target, relatedTarget }: FocusEvent) => {
      const field = fieldOf();
      if (target === field && !(field?.disabled && relatedTarget === null)) isHeld.current = false;
    };
    const notePointer = ({ target }: PointerEvent) => {
      if (target !== fieldOf()) isHeld.current = false;
    };
    const release = () => {
      isHeld.current = false;
    };
    isHeld.current = document.activeElement === fieldOf();
    document.addEventListener("focusin", noteFocus);
    document.addEventListener("focusout", noteBlur);
    document.addEventListener("pointerdown", notePointer, true);
    window.addEventListener("blur", release);
    return () => {
      document.removeEventListener("focusin", noteFocus);
      document.removeEventListener("focusout", noteBlur);
      document.removeEventListener("pointerdown", notePointer, true);
      window.removeEventListener("blur", release);
    };
  }, []);

  useLayoutEffect(() => {
    if (disabled || !isHeld.current || document.activeElement !== document.body) return;
    box.current?.querySelector("textarea")?.focus({ preventScroll: true });
  }, [disabled]);
  return box;
}
