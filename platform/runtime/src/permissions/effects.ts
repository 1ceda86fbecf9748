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
  /** Folders in which it finds files by patterns, and puts their names into the line. */
  readonly listed: Set<string>;
  /** Where later lines may run, in an app whose shell stays open. */
  readonly folders: readonly string[];
}

export const noEffects = (): Effects => ({
  touches: [],
  commands: [],
  hosts: [],
  isOpaque: false,
  isFilledIn: false,
  listed: new Set(),
  folders: [],
});

/** An address as everybody reads it: programs differ about any other, and go elsewhere than it seems to lead. */
const PLAIN_ADDRESS =
  /^(?:[a-z][a-z\d+.-]*:\/\/(?:[^\s\\@/?#[\]]*@)?)?(\[[\da-f:.]+\]|[a-z\d_.-]+)(?::\d+)?(?:\/|[?#][^@]*$|$)/i;
/** "2130706433" and "0177.1" are addresses too. */
const ODD_NUMBER = /(?:^|\.)(?:0x[\da-f]*|\d+)$/i;
const IP = /^(?:(?:0|[1-9]\d{0,2})(?:\.|$)){4}$/;

/** The host of an address; null for none, or one that could be any. */
export function hostOf(address: string): string | null {
  // A dot at its end names the same host.
  const host = PLAIN_ADDRESS.exec(address)?.[1]?.replace(/\.$/, "").toLowerCase();
  return host && (IP.test(host) || !ODD_NUMBER.test(host)) ? host : null;
}
