/** What a key press tells, as the page's keyboard events do. */
export interface KeyPress {
  readonly key: string;
  readonly code: string;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly altKey: boolean;
  readonly shiftKey: boolean;
}

const NAMED_KEYS: Readonly<Record<string, string>> = {
  plus: "+",
  space: " ",
  return: "enter",
  esc: "escape",
};
const NUMPAD_CODES: Readonly<Record<string, string>> = { numadd: "NumpadAdd", numsub: "NumpadSubtract" };

/** Whether a key press is the one that a menu item names, such as "CommandOrControl+Shift+B". */
export function matchesAccelerator(accelerator: string, press: KeyPress, isMac: boolean): boolean {
  const parts = accelerator.toLowerCase().split("+");
  const key = parts.pop() ?? "";
  const has = (...names: string[]) => names.some((name) => parts.includes(name));
  const either = has("commandorcontrol", "cmdorctrl");
  if (press.metaKey !== (has("command", "cmd") || (either && isMac))) return false;
  if (press.ctrlKey !== (has("control", "ctrl") || (either && !isMac))) return false;
  if (press.altKey !== has("alt", "option")) return false;

  const numpad = NUMPAD_CODES[key] ?? (/^num\d$/.test(key) ? `Numpad${key.slice(3)}` : undefined);
  if (numpad) return press.code === numpad;
  if (press.code.startsWith("Numpad") || press.key.toLowerCase() !== (NAMED_KEYS[key] ?? key)) return false;
  // Which signs need Shift differs from keyboard to keyboard; the sign itself says enough.
  return /^[a-z0-9]$|^[a-z]{2,}$/.test(key) && key !== "plus" ? press.shiftKey === has("shift") : true;
}
