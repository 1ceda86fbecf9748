import { frontMatterField, splitFrontMatter } from "@mivo/shared/values/front-matter";

// What the SKILL.md of a trained task tells a person.

export interface SkillText {
  readonly name: string | null;
  readonly description: string | null;
  readonly steps: readonly string[];
}

export const skillPath = (coworkerId: string, skill: string): string =>
  `coworkers/${coworkerId}/skills/${skill}/SKILL.md`;

export function parseSkillText(text: string): SkillText {
  const { head, body } = splitFrontMatter(text);
  return { ...skillBody(body), description: frontMatterField(head, "description") };
}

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
