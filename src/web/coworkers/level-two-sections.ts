export interface Section {
  readonly heading: string;
  readonly body: string;
}

const HEADING = /^##\s+(\S.*)$/;
/** A fence of backticks has none behind it, or it would be code within a line. */
const FENCE = /^\s*(?:(`{3,})[^`]*|(~{3,}).*)$/;

/** The parts of a Markdown text under its headings of the second level. What stands before the first is left out. */
export function parseLevelTwoSections(text: string): readonly Section[] {
  const sections: { readonly heading: string; readonly lines: string[] }[] = [];
  let fence: string | null = null;
  for (const line of text.split(/\r?\n/)) {
    const heading = fence === null ? HEADING.exec(line)?.[1] : undefined;
    if (heading !== undefined) {
      sections.push({ heading: heading.trimEnd(), lines: [] });
      continue;
    }
    sections.at(-1)?.lines.push(line);
    if (fence === null) {
      const [, backticks, tildes] = FENCE.exec(line) ?? [];
      fence = backticks ?? tildes ?? null;
    } else if (closesFence(line.trim(), fence)) fence = null;
  }
  return sections.map(({ heading, lines }) => ({ heading, body: lines.join("\n").trim() }));
}

const closesFence = (line: string, fence: string): boolean =>
  line.length >= fence.length && line === fence.charAt(0).repeat(line.length);
