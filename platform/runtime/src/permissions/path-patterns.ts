import { homedir } from "node:os";
import { isAbsolute, resolve } from "node:path";
import { patternToRegExp, withSlashes } from "./patterns";
import { realPath, realPlace } from "./real-path";

export interface PathPattern {
  readonly isException: boolean;
  readonly fits: RegExp;
  /** The folder in which everything lies that fits. */
  readonly folder: string;
  /** Everything in the folder fits. */
  readonly isWhole: boolean;
}

/** Patterns begin in the folder that the coworker works in; "~/" and "/" lead out of it. */
export function readPathPattern(written: string, cwd: string): PathPattern {
  const { isException, fixed, open } = partsOf(written, cwd);
  return patternIn(withSlashes(realPath(fixed)), open, isException);
}

/** The same, and where it names a link, that link as well: whoever puts another in its place changes it, too. */
export function withLink(written: string, cwd: string): readonly PathPattern[] {
  const { isException, fixed, open } = partsOf(written, cwd);
  const target = readPathPattern(written, cwd);
  const link = withSlashes(realPlace(fixed.replace(/(?<=.)[\\/]+$/, ""), { isItself: true }));
  return target.isWhole && link !== target.folder ? [target, patternIn(link, open, isException)] : [target];
}

/** A pattern's path up to the first part that is open, and what follows. */
function partsOf(written: string, cwd: string) {
  const isException = written.startsWith("!");
  const pattern = withSlashes(written.slice(isException ? 1 : 0)).replace(
    /^~(?=\/|$)/,
    withSlashes(homedir()),
  );
  const [fixed = ""] = /^(?:[^*?[/]*\/)*(?:[^*?[/]*$)?/.exec(pattern) ?? [];
  return {
    isException,
    fixed: isAbsolute(fixed) ? fixed : resolve(cwd, fixed),
    open: pattern.slice(fixed.length),
  };
}

function patternIn(folder: string, open: string, isException: boolean): PathPattern {
  const whole = open === "" ? escaped(folder) : `${escaped(folder === "/" ? "" : folder)}/${open}`;
  const inside = patternToRegExp(`${whole.replace(/\/(?:\*\*)?$/, "")}/**`);
  const itself = patternToRegExp(whole.replace(/\/(?:\*\*)?$/, "") || "/");
  const isWhole = /^(?:\*\*\/?)?$/.test(open);
  return { isException, isWhole, folder, fits: new RegExp(`${itself.source}|${inside.source}`, "is") };
}

/** A folder's own name may hold what would be a pattern. */
const escaped = (path: string) => path.replace(/[*?[]/g, "[$&]");
