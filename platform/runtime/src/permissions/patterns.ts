import { isAbsolute, parse, sep } from "node:path";
import { entriesOf, isOfProcess, isThere, leadsToFolder } from "./real-path";

const SPECIAL = /[.+^${}()|\\]/g;

/** A pattern with "*", "?", "[...]" and, over folders, "**"; letters count alike in either case. */
export function patternToRegExp(pattern: string): RegExp {
  const source = pattern.replace(/\*\*\/|\*\*|\*|\?|\[!?[^\]/]+\]|[\s\S]/g, (part) => {
    if (part === "**/") return "(?:.*/)?";
    if (part === "**") return ".*";
    if (part === "*") return "[^/]*";
    if (part === "?") return "[^/]";
    if (part.length > 1) return part.replace("[!", "[^").replaceAll("\\", "\\\\");
    return part.replace(SPECIAL, "\\$&").replace("[", "\\[");
  });
  try {
    return new RegExp(`^${source}$`, "is");
  } catch {
    // Such as a range that runs backwards.
    return new RegExp(`^${pattern.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")}$`, "is");
  }
}

const MAX_FOUND = 2000;

/** The paths that a shell puts in place of a pattern, hidden ones only where it says so; null where they are too many. */
export function findByPattern(pattern: string, folder: string): readonly string[] | null {
  const { root } = parse(pattern);
  let found = [isAbsolute(pattern) ? root.replace(/\/$/, "") : folder];
  let isOpen = false;
  for (const name of pattern.slice(root.length).split("/").filter(Boolean)) {
    if (!/[*?[]/.test(name)) {
      // "link/.." is the folder above the link's end.
      found = found.map((path) => `${path}/${name}`);
      if (!isOpen) continue;
      // Another process may find something there.
      if (found.some(isOfProcess)) return null;
      found = found.filter(isThere);
      continue;
    }
    isOpen = true;
    const fits = patternToRegExp(name);
    found = found.flatMap((path) =>
      // To many shells ".*" is the folder above, too.
      [...entriesOf(path || root).map((entry) => entry.name), ".", ".."]
        .filter((entry) => fits.test(entry) && (name.startsWith(".") || !entry.startsWith(".")))
        .map((entry) => `${path}/${entry}`),
    );
    if (found.length > MAX_FOUND) return null;
  }
  // Behind a link, too.
  return pattern.endsWith("/") ? found.filter(leadsToFolder).map((path) => `${path}/`) : found;
}

/** Paths as patterns are written: with "/", also on Windows. */
export const withSlashes = (path: string): string => (sep === "\\" ? path.replaceAll("\\", "/") : path);
