import { closeSync, fstatSync, readFileSync, realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { emptyFolder, LiesElsewhere, openRealSync } from "@mivo/node/real-folder";
import { replaceFileSync } from "@mivo/node/replace-file";
import { FILE_BYTES } from "@mivo/shared/marketplace/contract";
import { checkFiles, PackageFault } from "@mivo/shared/marketplace/package";
import { inOneLine } from "@mivo/shared/values/one-line";
import type { TarFile } from "@mivo/shared/values/tar";
import { coworkerFolder, leadsNowhere, readOwnText, writeForCoworker } from "../folders/own-folders";
import { isWithin } from "../folders/work-folders";
import { refuse } from "../refusal";

// The folders of a coworker's skills: SKILL.md tells what to do, and supporting files lie beside it.

const SKILL_FILE = "SKILL.md";
/** Holds what the task itself keeps from run to run. */
const KEPT = "data";

export interface SkillText {
  readonly skill: string;
  readonly name: string;
  readonly description: string;
  readonly instructions: string;
}

/** The description stands in a block of its own, in which no character has a meaning. */
const skillFileText = ({ skill, name, description, instructions }: SkillText): string =>
  `---\nname: ${skill}\ndescription: >-\n  ${inOneLine(description)}\n---\n\n# ${inOneLine(name)}\n\n${instructions.trim()}\n`;

/** What a person calls the task: the first heading, or the name of its folder. */
export function skillTitle(directory: string, coworker: string, skill: string): string {
  const text = readOwnText(coworkerFolder(directory, coworker), join("skills", skill, SKILL_FILE)) ?? "";
  return /^#[ \t]+(.+?)[ \t]*#*[ \t]*$/m.exec(text.replace(/^---\r?\n[\s\S]*?\n---\r?\n/, ""))?.[1] ?? skill;
}

/**
 * Reads the files that go with a task from the real path of where the coworker works. Those that it wrote as a skill
 * there lie beside SKILL.md afterwards, the others where they lay. Refuses links, what lies elsewhere, and what is too
 * large.
 */
export function readSupportingFiles(
  cwd: string,
  skill: string,
  paths: readonly string[],
): readonly TarFile[] {
  const own = `.agents/skills/${skill}/`;
  const files = paths.map((path): TarFile => {
    const plain = path.replace(/^\.\//, "");
    const target = plain.startsWith(own) ? plain.slice(own.length) : plain;
    if (target.toLowerCase() === SKILL_FILE.toLowerCase())
      refuse("invalid_params", `files: ${path} is written from the instructions; leave it out`, { path });
    if (target.split("/")[0]?.toLowerCase() === KEPT)
      refuse("invalid_params", `files: ${path} lies in ${KEPT}/, which is no part of a task`, { path });
    return { path: target, content: readOwnFile(cwd, plain) };
  });
  try {
    checkFiles(files);
  } catch (error) {
    if (!(error instanceof PackageFault)) throw error;
    const code = error.reason === "value_too_large" ? "value_too_large" : "invalid_params";
    refuse(code, `files: ${error.message}${error.path ? `: ${error.path}` : ""}`, { path: error.path });
  }
  return files;
}

function readOwnFile(cwd: string, path: string): Uint8Array {
  const place = join(cwd, path);
  if (place === cwd || !isWithin(cwd, place))
    refuse("forbidden", `files: ${path} lies outside your working folder`, { path });
  let file: number;
  try {
    file = openRealSync(place);
  } catch (error) {
    if (error instanceof LiesElsewhere)
      refuse("forbidden", `files: ${path} is a link, or lies behind one`, { path });
    if (leadsNowhere(error))
      refuse("path_not_found", `files: there is no ${path} in your working folder`, { path });
    throw error;
  }
  try {
    const found = fstatSync(file);
    if (!found.isFile()) refuse("invalid_params", `files: ${path} is no file`, { path });
    if (found.size > FILE_BYTES)
      refuse("value_too_large", `files: ${path} is larger than 1 MiB`, { path, max_bytes: FILE_BYTES });
    return readFileSync(file);
  } finally {
    closeSync(file);
  }
}

/** Writes a skill. `files` are all that it has beside SKILL.md; null leaves those of before. */
export function writeSkill(
  directory: string,
  coworker: string,
  text: SkillText,
  files: readonly TarFile[] | null,
): void {
  const folder = join("skills", text.skill);
  // Each file is whole at any time.
  const write = (path: string, content: string | Uint8Array) =>
    writeForCoworker(directory, coworker, join(folder, dirname(path)), (own) =>
      replaceFileSync(join(own, basename(path)), content, { mode: 0o600 }),
    );
  for (const { path, content } of files ?? []) write(path, content);
  // What is there by then belongs together.
  write(SKILL_FILE, skillFileText(text));
  if (!files) return;
  const kept = new Set([KEPT, SKILL_FILE, ...files.map(({ path }) => path)]);
  emptyFolder(join(coworkerFolder(realpathSync(directory), coworker), folder), (path) => kept.has(path));
}
