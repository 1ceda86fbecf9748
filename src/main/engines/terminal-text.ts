import { stripVTControlCharacters } from "node:util";

const MAX_COLUMN = 16_000;
const MAX_TEXT = 16_000;

/** Control sequences, and the characters that move the place of writing. */
const MOVES = /(\x1b\[[\d;?]*[a-zA-Z]|[\r\n\b])/;
const SEQUENCE = /^\x1b\[([\d;?]*)([a-zA-Z])$/;

/** What a terminal would show in the end of a text full of cursor movements. */
export function renderTerminalText(text: string): string {
  const lines: string[] = [];
  let row = 0;
  let column = 0;

  const obey = (parameters: string, letter: string) => {
    const count = Number.parseInt(parameters, 10) || 1;
    const line = lines[row] ?? "";
    switch (letter) {
      case "A":
        row = Math.max(0, row - count);
        return;
      case "B":
        row = Math.min(lines.length, row + count);
        return;
      case "C":
        column = Math.min(MAX_COLUMN, column + count);
        return;
      case "D":
        column = Math.max(0, column - count);
        return;
      case "G":
        column = Math.min(MAX_COLUMN, count - 1);
        return;
      case "J":
        lines.length = Math.min(lines.length, row + 1);
        if (row < lines.length) lines[row] = line.slice(0, column);
        return;
      case "K":
        if (row < lines.length) lines[row] = count === 2 ? "" : line.slice(0, column);
    }
  };
  const write = (piece: string) => {
    const shown = stripVTControlCharacters(piece);
    if (shown === "") return;
    while (lines.length <= row) lines.push("");
    const line = (lines[row] ?? "").padEnd(column);
    lines[row] = line.slice(0, column) + shown + line.slice(column + shown.length);
    column += shown.length;
  };

  for (const piece of text.split(MOVES)) {
    const [, parameters = "", letter] = SEQUENCE.exec(piece) ?? [];
    if (letter !== undefined) obey(parameters, letter);
    else if (piece === "\n") [row, column] = [row + 1, 0];
    else if (piece === "\r") column = 0;
    else if (piece === "\b") column = Math.max(0, column - 1);
    else write(piece);
  }
  return lines.join("\n").trimEnd().slice(-MAX_TEXT);
}
