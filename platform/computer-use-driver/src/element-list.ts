import type { Element } from "./accessibility";

/** What AI apps take of one answer. */
const MAX_LINES = 800;
const MAX_INDENT = 8;
const EDITABLE = new Set(["entry", "text", "password text"]);

const isListed = ({ name, text, isFocused, role }: Element): boolean =>
  Boolean(name || text || isFocused || EDITABLE.has(role));

function lineOf({ name, text, role, box, isFocused }: Element, number: number, depth: number): string {
  const parts = [
    `${"  ".repeat(Math.min(depth, MAX_INDENT))}[${number}] ${role} ${JSON.stringify(name)}`,
    text && text !== name ? `holds ${JSON.stringify(text)}` : "",
    box ? `at ${box.join(",")}` : "",
    isFocused ? "(focus)" : "",
  ];
  return parts.filter(Boolean).join(" ");
}

/** The elements of a window that say something, each on a line with its number, as deep as it lies. */
export function listElements(window: Element): {
  readonly text: string;
  readonly elements: readonly Element[];
} {
  const lines: string[] = [];
  const elements: Element[] = [];
  const add = (element: Element, depth: number): void => {
    const own = isListed(element);
    if (own) lines.push(lineOf(element, elements.push(element), depth));
    for (const child of element.children) add(child, own ? depth + 1 : depth);
  };
  add(window, 0);
  const more = lines.length - MAX_LINES;
  if (more > 0) lines.splice(MAX_LINES, more, `${more} more elements are left out; see the picture.`);
  return { text: lines.join("\n"), elements };
}
