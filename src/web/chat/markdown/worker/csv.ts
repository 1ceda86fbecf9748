import { createElement } from "react";
import { CHUNK_CHARS, MARKDOWN_WORKER_LIMITS } from "../split";
import { type Clock, leastTimeOf, type Progress } from "./budget";
import type { MarkdownWorkerReply } from "./messages";

/** A slice of a CSV file. */
interface CsvBlock {
  /** Of the whole file. */
  readonly columns: number;
  /** The first row of the file stands in this block. */
  readonly header: boolean;
  /** A row may have fewer fields than the file has columns. */
  readonly rows: readonly (readonly string[])[];
}

/** What the page needs to draw one cell, in milliseconds. */
const CSV_CELL_COST_MS = 0.14;
const MAX_BLOCK_CELLS = 512;

/** Where commas stand in numbers, as in Norway and Brazil, spreadsheets put semicolons between the fields. */
function separatorOf(text: string): keyof typeof FIELD_ENDS {
  const [head = ""] = text
    .slice(0, HEAD_CHARACTERS)
    .replace(/"[^"]*"/g, "")
    .split(/[\r\n]/, 1);
  return head.split(";").length > head.split(",").length ? ";" : ",";
}
const HEAD_CHARACTERS = 10_000;

/** The rows of a CSV text. Throws "invalid_csv" for one whose quotes are wrong. */
export function parseCsv(text: string): string[][] {
  const separator = separatorOf(text);
  const rows: string[][] = [];
  let row: string[] = [];
  let index = text.startsWith("\ufeff") ? 1 : 0;
  while (index < text.length) {
    const field = readField(text, index, separator);
    row.push(field.value);
    const ending = text[field.end];
    index = field.end + 1;
    if (ending === separator) {
      // A separator at the very end has an empty field behind it.
      if (index === text.length) row.push("");
      else continue;
    } else if (ending === "\r" && text[index] === "\n") index += 1;
    rows.push(row);
    row = [];
  }
  return rows;
}

const FIELD_ENDS = { ",": /[,\r\n]|$/g, ";": /[;\r\n]|$/g } as const;

function readField(
  text: string,
  start: number,
  separator: keyof typeof FIELD_ENDS,
): { readonly value: string; readonly end: number } {
  const closing = text[start] === '"' ? closingQuote(text, start) : null;
  const fieldEnd = FIELD_ENDS[separator];
  fieldEnd.lastIndex = closing === null ? start : closing + 1;
  const end = fieldEnd.exec(text)?.index ?? text.length;
  const value = text.slice(start, end);
  if (closing === null) {
    if (value.includes('"')) throw new Error("invalid_csv");
    return { value, end };
  }
  if (end !== closing + 1) throw new Error("invalid_csv");
  return { value: value.slice(1, -1).replaceAll('""', '"'), end };
}

function closingQuote(text: string, opening: number): number {
  let quote = text.indexOf('"', opening + 1);
  // A doubled quote stands for one in the text.
  while (quote >= 0 && text[quote + 1] === '"') quote = text.indexOf('"', quote + 2);
  if (quote < 0) throw new Error("invalid_csv");
  return quote;
}

const renderTable = ({ columns, header, rows }: CsvBlock): unknown =>
  rows.map((row) =>
    createElement(
      "tr",
      null,
      ...Array.from({ length: columns }, (_, index) =>
        createElement(header ? "th" : "td", null, row[index] ?? ""),
      ),
    ),
  );

/** Cuts a CSV text into blocks that the page can draw one after another, each as JSON of a `CsvBlock`. */
export function chunkCsv(
  text: string,
  progress: Progress,
  clock: Clock = () => performance.now(),
  render: (block: CsvBlock) => unknown = renderTable,
): MarkdownWorkerReply {
  const start = clock();
  const blocks: string[] = [];
  let maximum = 0;
  try {
    const all = parseCsv(text);
    const columns = all.reduce((most, row) => Math.max(most, row.length), 0);
    const costOf = (rowCount: number) => rowCount * columns * CSV_CELL_COST_MS;
    let rows: string[][] = [];
    let characters = 0;
    const close = () => {
      const block: CsvBlock = { columns, header: blocks.length === 0, rows };
      const time = leastTimeOf(() => {
        progress();
        const before = clock();
        render(block);
        return clock() - before;
      }, MARKDOWN_WORKER_LIMITS.block);
      maximum = Math.max(maximum, time);
      const isTooSlow = Math.max(maximum, costOf(rows.length)) > MARKDOWN_WORKER_LIMITS.block;
      if (isTooSlow || clock() - start > MARKDOWN_WORKER_LIMITS.total) throw new Error("csv_budget");
      blocks.push(JSON.stringify(block));
      rows = [];
      characters = 0;
    };
    for (const row of all) {
      if (rows.length > 0 && costOf(rows.length + 1) > MARKDOWN_WORKER_LIMITS.block) close();
      rows.push(row);
      characters += row.reduce((sum, field) => sum + field.length + 1, 0);
      const isFull = characters >= CHUNK_CHARS || rows.length * columns >= MAX_BLOCK_CELLS;
      if (blocks.length === 0 || isFull) close();
    }
    if (rows.length > 0 || blocks.length === 0) close();
    return { blocks, maximum, total: clock() - start };
  } catch {
    return { blocks: null, maximum, total: clock() - start };
  }
}
