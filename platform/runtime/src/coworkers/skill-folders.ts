import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
} from "node:fs";
import { dirname, join, relative, sep } from "node:path";
import { replaceFileSync } from "@mivo/node/replace-file";
import { FILE_BYTES } from "@mivo/shared/marketplace/contract";
import { checkFiles, PackageFault } from "@mivo/shared/marketplace/package";
import { inOneLine } from "@mivo/shared/values/one-line";
import type { TarFile } from "@mivo/shared/values/tar";
import { coworkerFolder, isRealFolder, leadsNowhere, makeCoworkerFolder } from "../folders/own-folders";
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

const skillFolder = (directory: string, coworker: string, skill: string) =>
  join(coworkerFolder(directory, coworker), "skills", skill);

/** What a person calls the task: the first heading, or the name of its folder. */
export function skillTitle(directory: string, coworker: string, skill: string): string {
  try {
    const text = readFileSync(join(skillFolder(directory, coworker, skill), SKILL_FILE), "utf8");
    return (
      /^#[ \t]+(.+?)[ \t]*#*[ \t]*$/m.exec(text.replace(/^---\r?\n[\s\S]*?\n---\r?\n/, ""))?.[1] ?? skill
    );
  } catch (error) {
    if (leadsNowhere(error)) return skill;
    throw error;
  }
}

/**
 * Reads the files that go with a task from where the coworker works. Those that it wrote as a skill there lie beside
 * SKILL.md afterwards, the others where they lay. Refuses links, what lies elsewhere, and what is too large.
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
  const refuseLink = () => refuse("forbidden", `files: ${path} is a link, or lies behind one`, { path });
  const parents = relative(cwd, dirname(place)).split(sep).filter(Boolean);
  for (let folder = cwd; parents.length > 0; ) {
    folder = join(folder, parents.shift() ?? "");
    if (lstatSync(folder, { throwIfNoEntry: false })?.isSymbolicLink()) refuseLink();
  }
  const found = lstatSync(place, { throwIfNoEntry: false });
  if (!found) refuse("path_not_found", `files: there is no ${path} in your working folder`, { path });
  if (found.isSymbolicLink()) refuseLink();
  if (!found.isFile()) refuse("invalid_params", `files: ${path} is no file`, { path });
  const file = openSync(place, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    if (fstatSync(file).size > FILE_BYTES)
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
  const root = makeCoworkerFolder(directory, coworker);
  const folder = `skills/${text.skill}`;
  for (const { path, content } of files ?? []) writeWithin(root, `${folder}/${path}`, content);
  // What is there by then belongs together.
  writeWithin(root, `${folder}/${SKILL_FILE}`, skillFileText(text));
  if (files) removeOthers(join(root, folder), new Set([SKILL_FILE, ...files.map(({ path }) => path)]));
}

/** Each file is whole at any time. A link in the coworker's folder could lead anywhere. */
function writeWithin(root: string, path: string, content: string | Uint8Array): void {
  const parts = path.split("/");
  const name = parts.pop() ?? "";
  let folder = root;
  for (const part of parts) {
    folder = join(folder, part);
    if (!lstatSync(folder, { throwIfNoEntry: false })) mkdirSync(folder, { mode: 0o700 });
    if (!isRealFolder(folder))
      refuse("forbidden", "There is something else where the task's files belong", { path });
  }
  replaceFileSync(join(folder, name), content, { mode: 0o600 });
}

function removeOthers(folder: string, kept: ReadonlySet<string>, below = ""): void {
  for (const entry of readdirSync(join(folder, below), { withFileTypes: true })) {
    const path = below + entry.name;
    if (path === KEPT || kept.has(path)) continue;
    const place = join(folder, path);
    if (!entry.isDirectory()) {
      rmSync(place);
      continue;
    }
    removeOthers(folder, kept, `${path}/`);
    if (readdirSync(place).length === 0) rmSync(place, { recursive: true });
  }
}
