import { homedir } from "node:os";
import { isAbsolute, resolve } from "node:path";
import { patternToRegExp, withSlashes } from "./patterns";
import { realPath } from "./real-path";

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
  const isException = written.startsWith("!");
  const pattern = withSlashes(written.slice(isException ? 1 : 0)).replace(
    /^~(?=\/|$)/,
    withSlashes(homedir()),
  );
  const [fixed = ""] = /^(?:[^*?[/]*\/)*(?:[^*?[/]*$)?/.exec(pattern) ?? [];
  const folder = withSlashes(realPath(isAbsolute(fixed) ? fixed : resolve(cwd, fixed)));
  const open = pattern.slice(fixed.length);
  const whole = open === "" ? escaped(folder) : `${escaped(folder === "/" ? "" : folder)}/${open}`;
  const inside = patternToRegExp(`${whole.replace(/\/(?:\*\*)?$/, "")}/**`);
  const itself = patternToRegExp(whole.replace(/\/(?:\*\*)?$/, "") || "/");
  const isWhole = /^(?:\*\*\/?)?$/.test(open);
  return { isException, isWhole, folder, fits: new RegExp(`${itself.source}|${inside.source}`, "is") };
}

/** A folder's own name may hold what would be a pattern. */
const escaped = (path: string) => path.replace(/[*?[]/g, "[$&]");
