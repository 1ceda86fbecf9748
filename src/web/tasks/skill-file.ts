// What the SKILL.md of a trained task tells a person.

export interface SkillText {
  readonly name: string | null;
  readonly description: string | null;
  readonly steps: readonly string[];
}

export const skillPath = (coworkerId: string, skill: string): string =>
  `coworkers/${coworkerId}/skills/${skill}/SKILL.md`;

export function parseSkillText(text: string): SkillText {
  const lines = text.split(/\r?\n/);
  const end =
    lines[0]?.trim() === "---" ? lines.findIndex((line, index) => index > 0 && line.trim() === "---") : -1;
  return {
    ...skillBody(lines.slice(end + 1)),
    description: skillDescription(end === -1 ? [] : lines.slice(1, end)),
  };
}

const BLOCK_INDICATOR = /^[>|][+-]?$/;

/** The description among the lines at the head of the file; a block of lines becomes one. */
function skillDescription(frontMatter: readonly string[]): string | null {
  const start = frontMatter.findIndex((line) => /^description\s*:/.test(line));
  if (start === -1) return null;
  const value = (frontMatter[start] ?? "").replace(/^description\s*:/, "").trim();
  if (value !== "" && !BLOCK_INDICATOR.test(value)) return unquoted(value);
  const below = frontMatter.slice(start + 1);
  const end = below.findIndex((line) => !/^\s+\S/.test(line));
  const block = end === -1 ? below : below.slice(0, end);
  return block.map((line) => line.trim()).join(" ") || null;
}

const unquoted = (value: string) => /^(["'])(.*)\1$/.exec(value)?.[2] ?? value;

const FENCE = /^\s*(?:```|~~~)/;
const HEADING = /^#\s+(.*?)(?:\s+#+)?\s*$/;
const STEP = /^\s*\d+[.)]\s+(.*?)\s*$/;

/** The first heading, and the items of the first numbered list. */
function skillBody(lines: readonly string[]): Pick<SkillText, "name" | "steps"> {
  const steps: string[] = [];
  let name: string | null = null;
  let isFenced = false;
  let isListOver = false;
  for (const line of lines) {
    const isFence = FENCE.test(line);
    if (isFence) {
      isFenced = !isFenced;
      isListOver ||= steps.length > 0;
    }
    if (isFenced || isFence) continue;
    name ??= HEADING.exec(line)?.[1] || null;
    if (isListOver) continue;
    const step = STEP.exec(line)?.[1];
    if (step) steps.push(step);
    // Blank lines and what is indented belong to the step before them.
    else if (/^\S/.test(line)) isListOver = steps.length > 0;
  }
  return { name, steps };
}

/** Without its full stop; null where there is none. */
export function firstSentence(text: string): string | null {
  const sentence = /^.*?[.!?](?=\s|$)/s.exec(text)?.[0] ?? text;
  return sentence.trim().replace(/\.$/, "") || null;
}
