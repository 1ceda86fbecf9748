import { readMarkdown } from "@mivo/shared/values/markdown";
import type { Root } from "mdast";
import { onAppDataReset } from "../../stores/lifecycle";

// Scrolling draws the same texts again and again, and reading one takes as long as drawing it.

const KEPT_CHARACTERS = 200_000;

/** From the one that was asked for longest ago to the latest. */
const trees = new Map<string, Root>();
let characters = 0;

/** In which blocks the page can draw a long text, as the markdown worker found out; null: in none. */
const blocks = new Map<string, readonly string[] | null>();
const MOST_KEPT_BLOCKS = 8;

onAppDataReset(() => {
  trees.clear();
  blocks.clear();
  characters = 0;
});

export function readMarkdownOnce(text: string): Root {
  const known = trees.get(text);
  const tree = known ?? readMarkdown(text);
  trees.delete(text);
  trees.set(text, tree);
  if (!known) characters += text.length;
  for (const [oldest] of trees) {
    if (characters <= KEPT_CHARACTERS) break;
    trees.delete(oldest);
    characters -= oldest.length;
  }
  return tree;
}

export const hasReadMarkdown = (text: string): boolean => trees.has(text);

export const knownBlocks = (text: string): readonly string[] | null | undefined => blocks.get(text);

export function keepBlocks(text: string, found: readonly string[] | null): void {
  blocks.set(text, found);
  const [oldest] = blocks.keys();
  if (blocks.size > MOST_KEPT_BLOCKS && oldest !== undefined) blocks.delete(oldest);
}
