import { type Effects, noEffects, type Touch } from "./effects";
import { readPowerShellLine } from "./powershell-line";
import { runProgram } from "./program-effects";
import { isOfProcess, isThere } from "./real-path";
import { NO_INPUT, type Place } from "./shell-place";
import { readLine, TooMuch } from "./shell-run";
import { createVariables } from "./variables";

/** What is looked at for one call. Whoever needs more has something to hide, or should be asked anyway. */
const MAX_STEPS = 10_000;

/** Reads a line of bash or its kin, and tells what it does without running it. */
export const readShellLine = (
  line: string,
  start: readonly string[],
  environment: Place["environment"],
): Effects => readWith(start, environment, (place) => place.readLine(line, false));

/** The same for the plain lines of PowerShell. */
export const readPowerShell = (
  line: string,
  start: readonly string[],
  environment: Place["environment"],
): Effects => readWith(start, environment, (place) => readPowerShellLine(line, place));

function readWith(
  start: readonly string[],
  environment: Place["environment"],
  read: (place: Place) => void,
): Effects {
  const effects = noEffects();
  let steps = 0;
  const spoil = () => (effects.isOpaque = true);
  const place: Place = {
    environment,
    effects,
    folders: start,
    left: [],
    input: NO_INPUT,
    found: null,
    linked: [],
    filled: [],
    variables: createVariables(environment, spoil),
    step(count = 1) {
      steps += count;
      if (steps > MAX_STEPS) throw new TooMuch();
    },
    readLine: (line, isOwn) => readLine(line, isOwn, place, null, 0),
    run: (words) => runProgram(words, place),
  };
  try {
    read(place);
  } catch (error) {
    // Too deep for the stack is too much as well.
    if (!(error instanceof TooMuch || error instanceof RangeError)) throw error;
    spoil();
  }
  // Whatever else the line does it may do through its links.
  const linked = place.linked.map((path) =>
    path === null || ["/cwd", "/self/cwd"].some((name) => isOfProcess(path + name)) ? null : path,
  );
  // Behind a link that is yet to be made ".." is another folder.
  const isAbove = ({ path }: Touch) =>
    path
      ?.split("/")
      .some((name, at, names) => name === ".." && !isThere(names.slice(0, at).join("/") || "/"));
  if (linked.length > 0 && effects.touches.some(isAbove)) spoil();
  for (const act of new Set(effects.touches.map((touch) => touch.act)))
    for (const path of linked)
      effects.touches.push(path === null ? { act, path } : { act, path, isDeep: true, isPartly: true });
  const keyOf = ({ act, path, isItself, isDeep, isPartly, isStrange, named }: Touch) =>
    [act, path, isItself, isDeep, isPartly, isStrange, named?.source].join("\n");
  const touches = new Map(effects.touches.map((touch) => [keyOf(touch), touch]));
  return {
    ...effects,
    touches: [...touches.values()],
    folders: [...new Set([...start.slice(0, 1), ...place.folders])],
  };
}
