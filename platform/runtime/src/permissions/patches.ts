import type { Act } from "./effects";

/** What a patch does to a file, by the name that it has there. */
interface PatchedFile {
  readonly act: Act;
  readonly name: string;
}

const HUNK = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;
/** These begin something, or look so to a program that also takes patches of other kinds, pushed in or within a letter. */
const OTHER_START =
  /^[\sX>]*(?:--- |\+\+\+ |\*\*\* |\*{15}|@@|Index:|Prereq:|diff --git |(?:old|new) mode |(?:deleted|new) file |(?:rename|copy) (?:from|to) |index \S+ 120000|GIT binary|\d[\d,]*[acdis])/;

const inLine = (text: string): string | null => {
  const name = text.replace(/\t.*$/, "").trimEnd();
  // Within quotes letters may be written as numbers.
  return name.startsWith('"') ? (/^"([^"\\]+)"$/.exec(name)?.[1] ?? null) : name;
};

/** Both names of a file in git's first line for it, which has no mark between them. */
function gitNames(text: string): readonly string[] | null {
  const { length } = text;
  const [one, other] = [text.slice(0, (length - 1) / 2), text.slice((length + 1) / 2)];
  const isSame = length % 2 === 1 && one.replace(/^[^/]*/, "") === other.replace(/^[^/]*/, "");
  if (/["\\]/.test(text)) return null;
  if (isSame) return [one, other];
  const names = text.split(" ");
  return names.length === 2 ? names : null;
}

/** What a patch does, line by line; null where not all of it is understood. `isReversed`: or perhaps the other way round. */
export function readPatch(text: string, strip: number, isReversed: boolean): readonly PatchedFile[] | null {
  const lines = text.replace(/\r?\n$/, "").split(/\r?\n/);
  const found: PatchedFile[] = [];
  let names: readonly string[] = [];
  let listed: readonly string[] = [];
  const shorten = (name: string, by: number) => name.split("/").slice(by).join("/");
  const add = (act: Act, more: readonly string[], by = strip) =>
    found.push(
      ...more.filter((name) => name !== "/dev/null").map((name) => ({ act, name: shorten(name, by) })),
    );

  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at] ?? "";
    const [, before, after] = /^--- (.+)\n\+\+\+ (.+)$/.exec(`${line}\n${lines[at + 1]}`) ?? [];
    const [, both] = /^diff --git (.+)$/.exec(line) ?? [];
    const [, way, path] = /^((?:rename|copy) (?:from|to)) (.+)$/.exec(line) ?? [];
    const [, index] = /^Index: (.+)$/.exec(line) ?? [];
    const hunk = HUNK.exec(line);
    if (before !== undefined && after !== undefined) {
      const [old, now] = [inLine(before), inLine(after)];
      if (old === null || now === null) return null;
      names = [old, now, ...listed];
      listed = [];
      add("edit", names);
      if (now === "/dev/null" || (isReversed && old === "/dev/null")) add("delete", names);
      at += 1;
    } else if (index !== undefined) listed = [index.trim()];
    else if (both !== undefined) {
      const named = gitNames(both);
      if (!named) return null;
      names = named;
      add("edit", names);
    } else if (way !== undefined && path !== undefined) {
      const name = inLine(path);
      if (name === null) return null;
      // These stand there without the first folder.
      const by = strip > 0 ? strip - 1 : strip;
      add(way === "copy from" ? "read" : way === "rename from" || isReversed ? "move" : "edit", [name], by);
    } else if (hunk) {
      const [, , removed = "1", , added = "1"] = hunk;
      if (Number(added) === 0 || (isReversed && Number(removed) === 0)) add("delete", names);
      let left = Number(removed);
      let right = Number(added);
      while (left > 0 || right > 0) {
        const mark = lines[++at]?.[0] ?? (at < lines.length ? " " : "");
        if (!/[-+ \\]/.test(mark)) return null;
        if (/[- ]/.test(mark)) left -= 1;
        if (/[+ ]/.test(mark)) right -= 1;
      }
      if (left < 0 || right < 0) return null;
    } else if (/^(?:deleted|new) file mode (?!120000)/.test(line)) {
      if (line.startsWith("deleted") || isReversed) add("delete", names);
    } else if (!/^(?:old|new) mode (?!120000)/.test(line) && OTHER_START.test(line)) return null;
  }
  return found.length > 0 ? found : null;
}
