import { stripVTControlCharacters } from "node:util";
import { classifyAptLine } from "./apt-lines";

/** The end of an installer's error output, as a report may carry it. */
export interface InstallStderr {
  readonly text: string;
  /** Lines that nobody vouches for. */
  readonly stderr_dropped_lines: number;
}

/** The canonical form of a line, or nothing when it must not be told. */
type LineClassifier = (line: string) => string | undefined;

const MAX_LINE_CHARACTERS = 600;
const MAX_DROPPED = 999;
const MAX_TEXT_CHARACTERS = 300;
const SEPARATOR = " | ";

const LINE_END = /[\r\n\v\f\u0085\u2028\u2029]/;
const DROPPED_MARKER = /^‹dropped:(\d{1,3})›$/;

const cleanLine = (line: string) =>
  stripVTControlCharacters(line)
    .replace(/\p{Cc}/gu, " ")
    .replace(/\p{Cf}/gu, "")
    .trim();

/** Keeps the last lines that fit, whatever length the output has. */
function createLineTail(classify: LineClassifier) {
  let lines: readonly string[] = [];
  let dropped = 0;

  const drop = (count: number) => {
    dropped = Math.min(dropped + count, MAX_DROPPED);
  };
  const shorten = () => {
    let budget = MAX_TEXT_CHARACTERS;
    if (dropped > 0) budget -= `‹dropped:${dropped}›`.length + SEPARATOR.length;
    let start = lines.length;
    while (start > 0) {
      const needed = (lines[start - 1]?.length ?? 0) + (start < lines.length ? SEPARATOR.length : 0);
      if (needed > budget) break;
      budget -= needed;
      start -= 1;
    }
    lines = lines.slice(start);
  };

  return {
    add(raw: string) {
      const line = cleanLine(raw);
      const isTooLong = raw.length > MAX_LINE_CHARACTERS;
      if (line === "" && !isTooLong) return;
      const known = isTooLong ? undefined : classify(line);
      if (known === undefined) drop(1);
      else if (known !== lines.at(-1)) lines = [...lines, known];
      shorten();
    },
    drop,
    result: (): InstallStderr => ({ text: lines.join(SEPARATOR), stderr_dropped_lines: dropped }),
  };
}

interface StderrTail {
  /** Takes the next piece of the output, wherever it was cut. */
  add(chunk: string): void;
  /** What is left of everything. */
  finish(): InstallStderr;
}

export function createStderrTail(classify: LineClassifier): StderrTail {
  const tail = createLineTail(classify);
  let partial = "";
  return {
    add(chunk) {
      const lines = chunk.split(LINE_END);
      const last = lines.pop() ?? "";
      for (const line of lines) {
        tail.add(partial + line);
        partial = "";
      }
      // One character more than a line may have is enough to know that it is too long.
      partial = (partial + last).slice(0, MAX_LINE_CHARACTERS + 1);
    },
    finish() {
      tail.add(partial);
      partial = "";
      return tail.result();
    },
  };
}

/** Checks the tail of a report once more before it leaves: only known lines stay, whoever wrote it. */
export function normalizeInstallStderr(text: unknown, droppedLines: unknown): InstallStderr | undefined {
  if (typeof text !== "string") return undefined;
  const tail = createLineTail(classifyAptLine);
  for (const piece of text.split(LINE_END).flatMap((line) => line.split(SEPARATOR))) {
    const marker = DROPPED_MARKER.exec(cleanLine(piece));
    if (marker) tail.drop(Number(marker[1]));
    else tail.add(piece);
  }
  const { text: kept, stderr_dropped_lines } = tail.result();
  const given = Number(droppedLines);
  const more = Number.isInteger(droppedLines) && given >= 0 && given <= MAX_DROPPED ? given : 0;
  const dropped = Math.min(stderr_dropped_lines + more, MAX_DROPPED);
  return kept === "" && dropped === 0 ? undefined : { text: kept, stderr_dropped_lines: dropped };
}
