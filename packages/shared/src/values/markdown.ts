import type { Root } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";

const PARSER_OPTIONS = { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] };

export const readMarkdown = (text: string): Root => fromMarkdown(text, PARSER_OPTIONS);
