import { isIP } from "node:net";
import { posix, resolve } from "node:path";
import type { LimitPolicy, PermissionKind } from "@mivo/shared/records/hard-limit";
import { COMPUTER_SERVER } from "@mivo/shared/tools/tables";
import type { Act, Touch } from "./effects";
import { areFenced } from "./fenced-folders";
import type { Rules } from "./judge";
import { type PathPattern, readPathPattern, withLink } from "./path-patterns";
import { patternToRegExp, withSlashes } from "./patterns";
import { entriesOf, isThere, realPlace } from "./real-path";
import type { CallEffects, CheckedCall } from "./tool-call";

/** Whether a call does what a limit is about. "maybe" where its text does not tell. */
export type Match = "yes" | "maybe" | "no";

const orMore = (matches: Iterable<Match>): Match => {
  let most: Match = "no";
  for (const match of matches) {
    if (match === "yes") return "yes";
    if (match === "maybe") most = "maybe";
  }
  return most;
};

/** What a limit on changes is about; without a kind, every change. */
const CHANGES: Partial<Readonly<Record<PermissionKind, readonly Act[]>>> = {
  // What was moved away is as good as deleted.
  deleteFiles: ["delete", "move"],
  moveFiles: ["move"],
};
const ALL_CHANGES: readonly Act[] = ["edit", "delete", "move"];
/** A file that was moved can be read where it is then. */
const READING: readonly Act[] = ["read", "move"];

/** With a hand on mouse and keyboard a coworker does whatever the person could. */
const HANDS_ON = /^(?:(?:double_|right_)?click|drag|type_text|press_key|hotkey|invoke_menu)$/;
const couldBeAnything = ({ served }: CheckedCall) =>
  served?.server === COMPUTER_SERVER && HANDS_ON.test(served.name);

export function matchLimit(
  policy: LimitPolicy,
  effects: CallEffects,
  call: CheckedCall,
  { folder, fenced }: Pick<Rules, "folder" | "fenced">,
  names: Names,
): Match {
  const { kind: _, ...patterns } = policy;
  const isAboutCalls = Object.values(patterns).some((list) => list.length > 0);
  const changes = (policy.kind && CHANGES[policy.kind]) ?? ALL_CHANGES;
  return orMore([
    isAboutCalls && couldBeAnything(call) ? "maybe" : "no",
    matchPaths(policy.paths, changes, effects, folder, names, (patterns) =>
      areFenced(fenced, patterns, "change"),
    ),
    matchPaths(policy.read_paths, READING, effects, folder, names, (patterns) =>
      areFenced(fenced, patterns, "read"),
    ),
    matchCommands(policy.commands, effects),
    matchHosts(policy.hosts, effects),
    matchTools(policy.tools, effects, call),
    matchServed(policy.mcp_tools, call),
  ]);
}

function matchPaths(
  written: readonly string[],
  acts: readonly Act[],
  effects: CallEffects,
  folder: string,
  names: Names,
  areFenced: (patterns: readonly PathPattern[]) => boolean,
): Match {
  if (written.length === 0) return "no";
  const patterns = written.flatMap((pattern) => withLink(pattern, folder));
  const touched = effects.touches.filter(({ act }) => acts.includes(act));
  // What the text does not tell does not matter then: there is no way into these folders.
  const isOut = areFenced(written.map((pattern) => readPathPattern(pattern, folder)));
  return orMore([
    effects.isOpaque && !isOut ? "maybe" : "no",
    ...touched.map((touch) => matchPath(patterns, touch, isOut, names)),
  ]);
}

const places = new WeakMap<Touch, readonly string[]>();

/** A path as it is written and where it leads, for all limits that ask. */
function placesOf(touch: Touch, path: string): readonly string[] {
  const known = places.get(touch) ?? [...new Set([resolve(path), realPlace(path, touch)].map(withSlashes))];
  places.set(touch, known);
  return known;
}

/** The last pattern that fits decides, as in the lists of ignored files. */
const lastFor = (patterns: readonly PathPattern[], place: string) =>
  patterns.findLast(({ fits }) => fits.test(place));

function matchPath(patterns: readonly PathPattern[], touch: Touch, isOut: boolean, names: Names): Match {
  const { act, path, isDeep, isPartly } = touch;
  if (path === null) return isOut ? "no" : "maybe";
  return orMore(
    placesOf(touch, path).map((place): Match => {
      // What comes from elsewhere does not get in.
      if (isOut && isPartly) return "no";
      const last = lastFor(patterns, place);
      if (last) return last.isException ? "no" : isPartly ? "maybe" : "yes";
      // A search from above finds nothing there.
      if (!isDeep || (isOut && act === "read")) return "no";
      return orMore(patterns.map((pattern) => matchBelow(patterns, pattern, place, touch, names)));
    }),
  );
}

const isBelow = (path: string, folder: string) => !posix.relative(folder, path).startsWith("..");

/** Whether something below a folder is what a pattern is about. */
function matchBelow(
  patterns: readonly PathPattern[],
  { isException, isWhole, folder }: PathPattern,
  place: string,
  { named, isPartly }: Touch,
  names: Names,
): Match {
  const isWithin = isBelow(folder, place);
  if (isException || (!isWithin && (isWhole || !isBelow(place, folder)))) return "no";
  if (isPartly) return "maybe";
  if (isWhole && !named) return isThere(folder) ? "yes" : "no";
  // A folder of such a name may be meant with all that lies in it.
  const isNamed = (found: string) =>
    posix
      .relative(place, found)
      .split("/")
      .some((name) => named?.test(name) ?? true);
  return findBelow(
    isWithin ? folder : place,
    names,
    (found) => isNamed(found) && lastFor(patterns, found)?.isException === false,
  );
}

/** How many names of files a call may still have looked at. */
export interface Names {
  left: number;
}

function findBelow(start: string, names: Names, isMeant: (path: string) => boolean): Match {
  if (isMeant(start)) return isThere(start) ? "yes" : "no";
  const folders = [start];
  for (const folder of folders)
    for (const entry of entriesOf(folder)) {
      const path = posix.join(folder, entry.name);
      if (isMeant(path)) return "yes";
      if (entry.isDirectory()) folders.push(path);
      if (--names.left < 0) return "maybe";
    }
  return "no";
}

/** "git push" is also "git -C folder push --force". */
function matchCommands(patterns: readonly string[], { commands, isOpaque }: CallEffects): Match {
  if (patterns.length === 0) return "no";
  const wanted = patterns.map((pattern) => pattern.trim().split(/\s+/).map(patternToWord));
  return orMore([
    isOpaque ? "maybe" : "no",
    ...commands.flatMap(([program = null, ...args]) => {
      const words = [program?.replace(/^.*[\\/]|\.exe$/g, "") ?? null, ...args];
      return wanted.map((pattern) => matchWords(pattern, words));
    }),
  ]);
}

/** Options that most programs know by a letter, too. */
const LETTERS = { "--force": "-f", "--recursive": "-r", "--delete": "-d" };

/** The letters of "-rf"; null where a word has none. Long options may be cut short, or say how, as in "--force-with-lease". */
function lettersOf(word: string): readonly string[] | null {
  const isSame = (long: string) => long.startsWith(word) || word.startsWith(`${long}-`);
  const known = Object.entries(LETTERS).find(([long]) => /^--\w{3}/.test(word) && isSame(long));
  const letters = known?.[1] ?? word;
  return /^-[a-z]+$/i.test(letters) ? [...letters.slice(1).replace("R", "r")] : null;
}

const patternToWord = (word: string) => ({
  /** "-f" is also within "-rf". */
  letters: lettersOf(word),
  fits: patternToRegExp(word.replaceAll("/", "\0")),
});

function matchWords(
  [program, ...rest]: readonly ReturnType<typeof patternToWord>[],
  words: readonly (string | null)[],
): Match {
  const [name = null, ...args] = words;
  if (name !== null && !program?.fits.test(name)) return "no";
  const [command] = rest;
  // Behind another command the same word is something else.
  const isOther =
    name === "git" && command?.letters === null && args[0] != null && !command.fits.test(args[0]);
  if (isOther) return "no";
  const isGiven = ({ letters, fits }: ReturnType<typeof patternToWord>) =>
    letters
      ? letters.every((letter) => args.some((arg) => lettersOf(arg ?? "")?.includes(letter)))
      : args.some((arg) => arg !== null && fits.test(arg.replaceAll("/", "\0")));
  if (rest.every(isGiven)) return name === null ? "maybe" : "yes";
  return args.includes(null) ? "maybe" : "no";
}

const LOCAL = /^(?:localhost|.*\.localhost|127\.[\d.]+|\[?::1\]?|0\.0\.0\.0)$/;

/** The host that a pattern is about, with all below it. */
export const hostIn = (pattern: string): string =>
  pattern.toLowerCase().replace(/^[a-z]+:\/\/|\/.*$|^\*\.(?=.)/g, "");

function matchHosts(patterns: readonly string[], { hosts, isOpaque }: CallEffects): Match {
  if (patterns.length === 0) return "no";
  const limited = patterns.map(hostIn);
  return orMore([
    isOpaque ? "maybe" : "no",
    ...hosts.map((host): Match => {
      if (host === null) return "maybe";
      if (limited.some((name) => host === name || host.endsWith(`.${name}`))) return "yes";
      // This computer's own pages are not the web.
      if (LOCAL.test(host)) return "no";
      if (limited.includes("*")) return "yes";
      return isIP(host.replace(/^\[|\]$/g, "")) ? "maybe" : "no";
    }),
  ]);
}

const ACT_KINDS: Readonly<Record<Act, PermissionKind>> = {
  read: "readFiles",
  edit: "editFiles",
  delete: "deleteFiles",
  move: "moveFiles",
};

/** Tools by the names that AI apps give them, or by what they do whatever their name is. */
function matchTools(patterns: readonly string[], effects: CallEffects, { tool, served }: CheckedCall): Match {
  if (patterns.length === 0 || served) return "no";
  const kinds: readonly string[] = [
    effects.kind,
    ...effects.touches.filter(({ isPartly }) => !isPartly).map(({ act }) => ACT_KINDS[act]),
    ...(effects.hosts.some((host) => host !== null && !LOCAL.test(host)) ? ["openWebsite"] : []),
  ];
  const isMeant = (pattern: string) => kinds.includes(pattern) || patternToRegExp(pattern).test(tool);
  if (patterns.some(isMeant)) return "yes";
  const maybe: readonly string[] = [
    ...(effects.isOpaque ? Object.values(ACT_KINDS) : effects.touches.map(({ act }) => ACT_KINDS[act])),
    ...(effects.isOpaque || effects.hosts.includes(null) ? ["openWebsite"] : []),
  ];
  return patterns.some((pattern) => maybe.includes(pattern)) ? "maybe" : "no";
}

/** Tools of connectors, as "server/tool". */
function matchServed(patterns: readonly string[], { served }: CheckedCall): Match {
  if (!served) return "no";
  const name = `${served.server}/${served.name}`;
  const isMeant = (pattern: string) =>
    patternToRegExp(pattern.includes("/") ? pattern : `*/${pattern}`).test(name);
  return patterns.some(isMeant) ? "yes" : "no";
}
