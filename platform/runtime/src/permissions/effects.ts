/** What may happen to a file or a folder. */
export type Act = "read" | "edit" | "delete" | "move";

export interface Touch {
  readonly act: Act;
  /** Absolute; null where it could be any. */
  readonly path: string | null;
  /** A link itself, and not what it leads to. */
  readonly isItself?: boolean;
  /** All that lies below, too. */
  readonly isDeep?: boolean;
  /** Below it, only files of such names. */
  readonly named?: RegExp | null;
  /** Some of it or nothing: nobody can tell. */
  readonly isPartly?: boolean;
  /** Files appear there that somebody else has made, under names of their own. */
  readonly isStrange?: boolean;
}

/** What a tool call does, as far as its text tells. */
export interface Effects {
  readonly touches: Touch[];
  /** The programs it runs, with their arguments; null for a word that is not known. */
  readonly commands: (readonly (string | null)[])[];
  /** The hosts it reaches; null for one that could be any. */
  readonly hosts: (string | null)[];
  /** It runs something that may do anything. */
  isOpaque: boolean;
  /** The shell puts something into it, such as the value of a variable. */
  isFilledIn: boolean;
  /** Where later lines may run, in an app whose shell stays open. */
  readonly folders: readonly string[];
}

export const noEffects = (): Effects => ({
  touches: [],
  commands: [],
  hosts: [],
  isOpaque: false,
  isFilledIn: false,
  folders: [],
});

/** The host of an address; null for none. */
export function hostOf(address: string): string | null {
  const text = /^[a-z][a-z0-9+.-]*:\/\//i.test(address) ? address : `http://${address}`;
  try {
    // A dot at its end names the same host.
    return new URL(text).hostname.replace(/\.$/, "").toLowerCase() || null;
  } catch {
    return null;
  }
}
