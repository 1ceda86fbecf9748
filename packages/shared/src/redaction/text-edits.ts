import { commonEnds } from "../values/common-ends";
import { MARKER } from "./credential-policy";

// Which stretches of a text a scrub changed, told from the text before and after it.

/** Puts `text` in the place of what stands from `start` to `end`. */
export interface Edit {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

const MARKERS = new RegExp(`${MARKER.source}|~`, "g");

/** What a scrub put in the place of something, when its text says so. */
export const markerIn = (text: string): string => text.match(MARKERS)?.[0] ?? "[redacted]";

/** Shorter texts are found in too many places. */
const ANCHOR_LENGTH = 4;
/** Searches that may read the whole rest of a text for nothing. */
const MISS_LIMIT = 100;

/** The edits that turn a text into its scrubbed form, in their order and apart from each other. */
export function redactionEdits(before: string, after: string): readonly Edit[] {
  if (before === after) return [];
  const edits: Edit[] = [];
  let from = 0;
  let to = 0;
  const addStretch = (beforeEnd: number, afterEnd: number) => {
    edits.push(...stretchEdits(before.slice(from, beforeEnd), after.slice(to, afterEnd), from));
  };

  // What stands between two markers was left alone: each such text is looked for after the one before it.
  let misses = 0;
  const markers = [...after.matchAll(MARKERS)];
  for (const [position, marker] of markers.entries()) {
    const next = markers[position + 1];
    if (next === undefined || misses === MISS_LIMIT) break;
    while (to < marker.index && before[from] === after[to]) {
      from++;
      to++;
    }
    const gapStart = marker.index + marker[0].length;
    const gap = after.slice(gapStart, next.index);
    // The signs right beside a marker may have changed with it.
    const [words = ""] = /[\p{L}\p{N}].{14,}[\p{L}\p{N}]/su.exec(gap) ?? [];
    const anchor = [gap, words].find((text) => text.length >= ANCHOR_LENGTH && before.includes(text, from));
    if (anchor === undefined) {
      misses++;
      continue;
    }
    const found = before.indexOf(anchor, from);
    const anchorStart = gapStart + gap.indexOf(anchor);
    addStretch(found, anchorStart);
    from = found + anchor.length;
    to = anchorStart + anchor.length;
  }
  addStretch(before.length, after.length);
  return edits;
}

const TOKEN = new RegExp(`${MARKERS.source}|.`, "gsu");
const TABLE_LIMIT = 1_000_000;

/** The edits within a short stretch. One that is too long to compare is replaced as a whole. */
function stretchEdits(before: string, after: string, offset: number): readonly Edit[] {
  const same = commonEnds(before, after);
  const start = offset + same.start;
  const old = before.slice(same.start, before.length - same.end);
  const text = after.slice(same.start, after.length - same.end);
  if (old === "" && text === "") return [];
  const oldTokens = old.match(TOKEN) ?? [];
  const newTokens = text.match(TOKEN) ?? [];
  const isLong = oldTokens.length * newTokens.length > TABLE_LIMIT;
  return isLong ? [{ start, end: start + old.length, text }] : tokenDiff(oldTokens, newTokens, start);
}

function tokenDiff(before: readonly string[], after: readonly string[], offset: number): readonly Edit[] {
  // The length of the longest common run of tokens from each pair of positions on.
  const width = after.length + 1;
  const common = new Uint16Array((before.length + 1) * width);
  const commonAt = (old: number, next: number) => common[old * width + next] ?? 0;
  for (let old = before.length - 1; old >= 0; old--) {
    for (let next = after.length - 1; next >= 0; next--) {
      common[old * width + next] =
        before[old] === after[next]
          ? commonAt(old + 1, next + 1) + 1
          : Math.max(commonAt(old + 1, next), commonAt(old, next + 1));
    }
  }

  const edits: Edit[] = [];
  let [old, next, at] = [0, 0, offset];
  while (old < before.length || next < after.length) {
    const edit = { start: at, text: "" };
    while (old < before.length || next < after.length) {
      const token = before[old];
      if (token !== undefined && token === after[next]) break;
      if (token === undefined || commonAt(old, next + 1) > commonAt(old + 1, next)) {
        edit.text += after[next++] ?? "";
      } else {
        at += token.length;
        old++;
      }
    }
    if (at > edit.start || edit.text !== "") edits.push({ ...edit, end: at });
    for (let token = before[old]; token !== undefined && token === after[next]; token = before[++old]) {
      at += token.length;
      next++;
    }
  }
  return edits;
}

/** Makes edits that come in the order of their starts; where several touch, the first one's text stands for all. */
export function applyEdits(text: string, edits: readonly Edit[]): string {
  let edited = "";
  let copied = -1;
  for (const { start, end, text: replacement } of edits) {
    if (start > copied) edited += text.slice(Math.max(copied, 0), start) + replacement;
    copied = Math.max(copied, end);
  }
  return edited + text.slice(Math.max(copied, 0));
}
