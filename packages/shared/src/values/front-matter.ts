// The fields at the head of a Markdown file, between two lines of dashes.

interface HeadedText {
  readonly head: readonly string[];
  readonly body: readonly string[];
}

export function splitFrontMatter(text: string): HeadedText {
  const lines = text.split(/\r?\n/);
  const end =
    lines[0]?.trim() === "---" ? lines.findIndex((line, index) => index > 0 && line.trim() === "---") : -1;
  return { head: end === -1 ? [] : lines.slice(1, end), body: lines.slice(end + 1) };
}

const BLOCK_INDICATOR = /^[>|][+-]?$/;

/** The text of one field; a block of lines becomes one. */
export function frontMatterField(head: readonly string[], name: string): string | null {
  const label = new RegExp(`^${name}\\s*:`);
  const start = head.findIndex((line) => label.test(line));
  if (start === -1) return null;
  const value = (head[start] ?? "").replace(label, "").trim();
  if (value !== "" && !BLOCK_INDICATOR.test(value)) return unquoted(value);
  const below = head.slice(start + 1);
  const end = below.findIndex((line) => !/^\s+\S/.test(line));
  const block = end === -1 ? below : below.slice(0, end);
  return block.map((line) => line.trim()).join(" ") || null;
}

const unquoted = (value: string) => /^(["'])(.*)\1$/.exec(value)?.[2] ?? value;
