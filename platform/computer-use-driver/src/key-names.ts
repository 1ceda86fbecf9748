import x11 from "x11";

/** What people and AI apps call keys that X calls otherwise. */
const OTHER_NAMES: Readonly<Record<string, string>> = {
  enter: "return",
  esc: "escape",
  del: "delete",
  pageup: "prior",
  pagedown: "next",
  ctrl: "control_l",
  control: "control_l",
  shift: "shift_l",
  alt: "alt_l",
  option: "alt_l",
  super: "super_l",
  meta: "super_l",
  win: "super_l",
  cmd: "super_l",
  command: "super_l",
};

const KEYS = new Map(
  Object.entries(x11.keySyms).map(([name, { code }]) => [name.replace(/^XK_/, "").toLowerCase(), code]),
);

const keyCalled = (name: string): number => {
  const known = name.toLowerCase();
  const key = KEYS.get(OTHER_NAMES[known] ?? known);
  if (key === undefined) throw new Error(`No key is called "${name}".`);
  return key;
};

export const SHIFT = keyCalled("shift");

/** The number by which X knows the key of a character. */
export function symbolOf(character: string): number {
  if (character === "\n") return keyCalled("return");
  if (character === "\t") return keyCalled("tab");
  const code = character.codePointAt(0) ?? 0;
  const isLatin = (code >= 0x20 && code < 0x7f) || (code >= 0xa0 && code < 0x100);
  return isLatin ? code : 0x1000000 + code;
}

/** A key by its name, such as "Return", or by its character. */
export const symbolNamed = (name: string): number =>
  [...name].length === 1 ? symbolOf(name) : keyCalled(name);
