import { patternToRegExp } from "./patterns";
import { type Arguments, type Found, type Place, spoil, touch } from "./shell-place";
import { isKnown } from "./variables";

const names = (list: string): ReadonlySet<string> => new Set(list.split(/\s+/));

/** What is known of find's expressions, by how many words follow. */
const ALONE = names(
  `( ) ! , -o -or -a -and -not -print -print0 -ls -prune -depth -d -empty -mount -xdev -daystart -follow -readable -writable
   -executable -nouser -nogroup -true -false -quit -noleaf -delete`,
);
const WITH_TEXT = names(
  `-name -iname -path -ipath -wholename -iwholename -regex -iregex -regextype -type -xtype -size -mtime -mmin -ctime -cmin
   -atime -amin -newer -anewer -cnewer -newermt -newerct -maxdepth -mindepth -perm -user -group -uid -gid -links -inum
   -samefile -printf -fstype -lname -ilname`,
);
const WITH_FILE = names("-fprint -fprint0 -fls");
const WITH_COMMAND = names("-exec -execdir -ok -okdir");

/** Where it looks, and for what. */
function readFind(args: Arguments) {
  const start = args.findIndex((arg) => !/^-P$/.test(arg ?? ""));
  const end = args.findIndex((arg, at) => at >= start && (arg === null || /^(?:-.|[(!,)]$)/.test(arg)));
  const named = start < 0 ? [] : args.slice(start, end < 0 ? undefined : end);
  const roots = named.length > 0 ? named : ["."];
  const tests = end < 0 ? [] : args.slice(end);
  const known = roots.filter((root) => root !== null);
  return { roots, tests, found: { roots: new Set(known), named: namesIn(tests) } };
}

/** The files whose paths it prints; null where it may print anything else. */
export function listedByFind(args: Arguments): Found | null {
  const { roots, tests, found } = readFind(args);
  const isPlain = tests.every((test) => test !== null && !/^-(?:printf|ls|exec|ok)/.test(test));
  return isPlain && roots.every((root) => root !== null && isKnown(root)) ? found : null;
}

export function runFind(args: Arguments, place: Place): void {
  const { roots, tests, found } = readFind(args);
  for (const root of roots) touch(place, "read", root);
  const { folders, found: outer } = place;
  for (let at = 0; at < tests.length; at += 1) {
    const test = tests[at] ?? "?";
    if (test === "-delete") {
      place.found = found;
      for (const root of roots) touch(place, "delete", root);
    }
    if (WITH_TEXT.has(test)) at += 1;
    else if (WITH_FILE.has(test) || test === "-fprintf") {
      touch(place, "edit", tests[at + 1] ?? null);
      at += test === "-fprintf" ? 2 : 1;
    } else if (WITH_COMMAND.has(test)) {
      const length = tests.slice(at + 1).findIndex((word) => word === ";" || word === "+");
      const command = tests.slice(at + 1, length < 0 ? undefined : at + 1 + length);
      const isElsewhere = test.endsWith("dir");
      // It gets every file below; in the files' own folders other words name other files.
      const wordFor = (root: string | null) => (word: string | null, index: number) => {
        if (word === "{}") return root;
        return word?.includes("{}") || (isElsewhere && index > 0 && !word?.startsWith("-")) ? null : word;
      };
      place.found = found;
      for (const root of roots) place.run(command.map(wordFor(root)));
      at = length < 0 ? tests.length : at + 1 + length;
    } else if (!ALONE.has(test)) spoil(place);
    place.found = outer;
    place.folders = folders;
  }
}

/** The only names that everything found has; null where it may have others. */
function namesIn(tests: Arguments): RegExp | null {
  if (tests.some((test) => /^(?:!|-not|,)$/.test(test ?? ""))) return null;
  const ways: string[][] = [[]];
  tests.forEach((test, at) => {
    if (/^-or?$/.test(test ?? "")) ways.push([]);
    const name = /^-i?name$/.test(test ?? "") ? tests[at + 1] : null;
    if (name) ways.at(-1)?.push(patternToRegExp(name).source);
  });
  return ways.every((way) => way.length > 0) ? new RegExp(ways.map(([name]) => name).join("|"), "is") : null;
}
