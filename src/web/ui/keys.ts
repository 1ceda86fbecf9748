/** A key's event, React's or the browser's own. */
interface KeyPress {
  readonly key: string;
  readonly keyCode: number;
  readonly isComposing?: boolean;
  readonly nativeEvent?: { readonly isComposing: boolean };
}

/** What an input method gets to see while it composes, also after the browser says that it is done. */
const COMPOSING_KEY_CODE = 229;

/**
 * The key that somebody pressed, to be compared with "Enter", "Escape" and so on. Null for a key that only ends, cancels
 * or changes a half-typed character: that one is not meant for Mivo.
 */
export function pressedKey(press: KeyPress): string | null {
  const { isComposing } = press.nativeEvent ?? press;
  return isComposing || press.keyCode === COMPOSING_KEY_CODE ? null : press.key;
}

/** Whether the person asks by keyboard for the menu that a press of the other mouse button brings. */
export const asksForMenu = ({
  key,
  shiftKey,
}: {
  readonly key: string;
  readonly shiftKey: boolean;
}): boolean => key === "ContextMenu" || (shiftKey && key === "F10");
