import { closesFence, isTableDelimiterRow, parseFenceLine } from "./streaming";

/** How long the drawing of a document may take, in milliseconds. */
export const MARKDOWN_WORKER_LIMITS = {
  /** One piece of the document. */
  block: 75,
  /** A long code block as a whole. */
  code: 350,
  /** The whole trial in the worker. */
  total: 5000,
  /** The longest silence of the worker that the page bears. */
  deadline: 1500,
  /** The longest life of a worker, from its first sign of it. */
  lifetime: 6500,
} as const;

/** About how long the pieces of a document are, in characters. */
export const CHUNK_CHARS = 2048;

const LONGEST_WHOLE_FENCE_LINES = 130;
const FENCE_PART_LINES = 128;
const TABLE_PART_ROWS = 64;

interface FenceParts {
  readonly parts: readonly string[];
  /** The whole code, for copying. */
  readonly text: string;
  readonly language: string;
}

/** A block as it is drawn: whole, or in pieces that are drawn one after another. */
export type RenderPart = string | { readonly parts: readonly string[] } | FenceParts;

/** Cuts a block that is one long code block into shorter ones. */
export function splitLongFence(block: string): FenceParts | null {
  const lines = block.split(/\r\n|\r|\n/);
  const [first = ""] = lines;
  const opening = first.startsWith(" ") ? null : parseFenceLine(first);
  if (!opening || lines.length <= LONGEST_WHOLE_FENCE_LINES) return null;
  const last = lines.findLastIndex((line) => line !== "");
  if (last < 1 || !closesFence(lines[last] ?? "", opening)) return null;
  const body = lines.slice(1, last);
  const parts: string[] = [];
  for (let start = 0; start < body.length; start += FENCE_PART_LINES)
    parts.push([first, ...body.slice(start, start + FENCE_PART_LINES), opening.marker].join("\n"));
  const [language = ""] = opening.info.trim().split(/\s/, 1);
  return { parts, text: `${body.join("\n")}\n`, language };
}

/** Cuts a block that is one table into shorter ones with the same header. */
export function splitLongTable(block: string): readonly string[] | null {
  const lines = block.trimEnd().split("\n");
  const [header, delimiter, ...rows] = lines;
  if (delimiter === undefined || !isTableDelimiterRow(delimiter)) return null;
  if (lines.length <= 4 || lines.some((line) => !line.includes("|"))) return null;
  const head = `${header}\n${delimiter}\n`;
  const parts: string[] = [];
  let part = head;
  let count = 0;
  for (const row of rows) {
    if (count === TABLE_PART_ROWS || (count > 0 && part.length + row.length + 1 > CHUNK_CHARS)) {
      parts.push(part);
      part = head;
      count = 0;
    }
    part += `${row}\n`;
    count += 1;
  }
  return [...parts, part];
}

export const splitRenderParts = (blocks: readonly string[]): readonly RenderPart[] =>
  blocks.map((block) => {
    const table = splitLongTable(block);
    return table ? { parts: table } : (splitLongFence(block) ?? block);
  });
