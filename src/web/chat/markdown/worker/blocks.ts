/*
 * Walks a long text line by line to find where its top-level blocks start, then packs neighbouring
 * blocks into chunks of about CHUNK_CHARS. The same walk collects the definitions, which are added
 * to the end of each chunk. Where the text has notes, each chunk also gets a mark with their
 * order. A short text comes back untouched.
 */
import { noteOrder, noteOrderMark } from "../note-order";
import { CHUNK_CHARS } from "../split";
import { type FenceLine, fenceAfter } from "../streaming";

const LIST_ITEM = /^(?:[-+*]|\d{1,9}[.)])\s/;
const NOTE = /^ {0,3}\[\^[^\]]+\]:/m;
const REFERENCE_DEFINITION = /^ {0,3}\[[^\]]+\]:/;

/**
 * Cuts a long markdown text between its top-level blocks into chunks that can be drawn on their own. Each gets all
 * definitions of link targets.
 */
export function splitMarkdownBlocks(text: string): readonly string[] {
  if (text.length <= CHUNK_CHARS) return [text];
  const { blocks, definitions } = topLevelBlocks(text);
  const chunks: string[] = [];
  let chunk = "";
  for (const block of blocks) {
    // A block above the limit is not cut but fills a chunk alone, so a chunk can exceed
    // CHUNK_CHARS.
    if (chunk !== "" && chunk.length + block.length > CHUNK_CHARS) {
      chunks.push(chunk);
      chunk = "";
    }
    chunk += block;
  }
  chunks.push(chunk);
  const ending = definitions.length > 0 ? `\n\n${definitions.join("\n")}` : "";
  const notes = noteOrder(text);
  if (notes.length === 0) return chunks.map((each) => each + ending);
  const last = chunks.findLastIndex((each) => NOTE.test(each));
  return chunks.map((each, index) => `${each}${ending}\n${noteOrderMark(notes, index === last)}`);
}

function topLevelBlocks(text: string) {
  const blocks: string[] = [];
  const definitions: string[] = [];
  let blockStart = 0;
  let offset = 0;
  let afterBlank = false;
  let container: "list" | "quote" | null = null;
  let fence: FenceLine | null = null;
  let inDefinitions = false;
  for (const line of text.split("\n")) {
    const isBlank = line.trim() === "";
    const kind = LIST_ITEM.test(line) ? "list" : line.startsWith(">") ? "quote" : null;
    const continuesContainer = kind !== null && kind === container;
    // Two list items with a blank line between them stay together; an unindented paragraph after
    // them starts a new block.
    if (!fence && afterBlank && /^\S/.test(line) && !continuesContainer) {
      blocks.push(text.slice(blockStart, offset));
      blockStart = offset;
      container = null;
      inDefinitions = false;
    }
    if (!fence && !isBlank) {
      container = kind ?? container;
      // Stays on until the next cut, so lines that continue a definition are copied too.
      inDefinitions ||= REFERENCE_DEFINITION.test(line);
    }
    if (inDefinitions) definitions.push(line);
    fence = fenceAfter(fence, line);
    afterBlank = isBlank;
    offset += line.length + 1;
  }
  blocks.push(text.slice(blockStart));
  return { blocks, definitions };
}
