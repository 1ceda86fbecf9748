import type { OutputStream } from "../process/runner";

// Installers draw a bar, or tell how much of a size they have. Only the end of a line is kept, however long it gets.

const MAX_LINE = 512;
const BAR = "#█▒░▓■=>";
const BAR_START = new RegExp(`^[${BAR}]`);
const PERCENT = new RegExp(`^\\s*[${BAR}][${BAR}\\s]*\\s(\\d{1,3}(?:\\.\\d+)?)\\s*%$`);
const SIZES = new RegExp(
  `^[${BAR}\\s]*(\\d+(?:\\.\\d+)?)\\s*([KMG])B\\s*/\\s*(\\d+(?:\\.\\d+)?)\\s*([KMG])B$`,
);
const UNITS: Readonly<Record<string, number>> = { K: 1, M: 1024, G: 1024 * 1024 };

interface Line {
  readonly text: string;
  /** Something was cut off its beginning. */
  readonly isCut: boolean;
  readonly startsWithBar: boolean;
}

const EMPTY: Line = { text: "", isCut: false, startsWithBar: false };

function extend(line: Line, piece: string): Line {
  const text = line.text + piece;
  const startsWithBar = line.text.trim() === "" ? BAR_START.test(text.trimStart()) : line.startsWithBar;
  // Blanks at the end say nothing, and must not push out what does.
  const kept = text.trimEnd();
  const blanks = text.slice(kept.length).slice(0, MAX_LINE);
  return {
    text: kept.slice(-MAX_LINE) + blanks,
    isCut: line.isCut || kept.length > MAX_LINE,
    startsWithBar,
  };
}

/** The progress that a line tells, in whole percent. */
function percentOf({ text, isCut, startsWithBar }: Line): number | null {
  if (isCut && !startsWithBar) return null;
  const shown = text.trim();
  const percent = PERCENT.exec(shown)?.[1];
  if (percent !== undefined) return Number(percent) > 100 ? null : Math.round(Number(percent));
  const [, done, doneUnit = "", total, totalUnit = ""] = SIZES.exec(shown) ?? [];
  const [doneSize, totalSize] = [
    Number(done) * (UNITS[doneUnit] ?? 0),
    Number(total) * (UNITS[totalUnit] ?? 0),
  ];
  return totalSize > 0 && doneSize <= totalSize ? Math.round((doneSize / totalSize) * 100) : null;
}

/** Reads an installer's output and tells each percentage that is higher than those before. */
export function installOutputProgress(
  onPercent: (percent: number) => void,
): (chunk: string, stream: OutputStream) => void {
  const lines: Record<OutputStream, Line> = { stdout: EMPTY, stderr: EMPTY };
  let best = -1;
  return (chunk, stream) => {
    for (const [index, piece] of chunk.split(/[\r\n]/).entries()) {
      lines[stream] = extend(index === 0 ? lines[stream] : EMPTY, piece);
      const percent = percentOf(lines[stream]);
      if (percent === null || percent <= best) continue;
      best = percent;
      onPercent(percent);
    }
  };
}
