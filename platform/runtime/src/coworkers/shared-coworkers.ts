import { lstatSync, readdirSync, realpathSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@mivo/node/replace-file";
import { frontMatterField, splitFrontMatter } from "@mivo/shared/values/front-matter";
import { withoutHidden } from "@mivo/shared/values/hidden-characters";
import type { RuntimeContext } from "../context";
import { uuidFrom } from "../derived-id";
import { isRealFolder, readOwnText, writeForCoworker } from "../folders/own-folders";
import { recordedFolder } from "../folders/recorded-folder";
import { refuse } from "../refusal";

// Whoever sets up a folder for AI apps can describe agents there, one in each file, which the apps then offer to
// everybody who works in it. Mivo offers them as coworkers. It takes their words alone: what else such a file says of
// tools, permissions and programs would count without anybody having been asked.

const PLACES = [".claude/agents", ".github/agents", ".opencode/agents", ".opencode/agent", ".cursor/agents"];
const MAX_FILES = 50;
const MAX_BYTES = 128 * 1024;
const MAX_NAME_LENGTH = 80;

interface FoundCoworker {
  readonly id: string;
  readonly name: string;
  /** When to turn to it. */
  readonly description: string | null;
  readonly text: string;
}

/** "code-reviewer" is a file's name, "Code reviewer" a coworker's. */
function nameFrom(given: string): string {
  const written = withoutHidden(given);
  const name = /\s/.test(written) ? written : written.replace(/[-_]+/g, " ");
  return (name.charAt(0).toUpperCase() + name.slice(1)).trim().slice(0, MAX_NAME_LENGTH);
}

function readAgent(folder: string, path: string, id: string): FoundCoworker | null {
  if (lstatSync(join(folder, path)).size > MAX_BYTES) return null;
  const written = readOwnText(folder, path);
  if (written === null) return null;
  const { head, body } = splitFrontMatter(written);
  const text = body.join("\n").trim();
  const name = nameFrom(frontMatterField(head, "name") ?? id);
  return text === "" || name === ""
    ? null
    : { id, name, description: frontMatterField(head, "description"), text };
}

function agentsIn(folder: string): readonly FoundCoworker[] {
  const found = new Map<string, FoundCoworker>();
  for (const place of PLACES) {
    // Neither part of the way may be a link.
    if (
      !place.split("/").every((_, index, parts) => isRealFolder(join(folder, ...parts.slice(0, index + 1))))
    )
      continue;
    for (const file of readdirSync(join(folder, place)).sort().slice(0, MAX_FILES)) {
      const id = /^([\w-]+)(?:\.agent)?\.md$/.exec(file)?.[1];
      const agent = id === undefined || found.has(id) ? null : readAgent(folder, join(place, file), id);
      if (agent) found.set(agent.id, agent);
    }
  }
  return [...found.values()];
}

interface SharedCoworker extends FoundCoworker {
  /** Of the person's own copy. */
  readonly recordId: string;
}

function projectOf(context: RuntimeContext, project_id: string) {
  const project = context.records.read("projects", project_id)?.value;
  if (!project) refuse("path_not_found", "The project does not exist", { project_id });
  return { ...project, folder: recordedFolder(context, "projects", project_id) };
}

/** Those that come with the project's folder, without any that the person has, or had and removed. */
export function sharedCoworkersOf(context: RuntimeContext, project_id: string): readonly SharedCoworker[] {
  const { database, records } = context;
  const { folder, organization_id, user_id } = projectOf(context, project_id);
  const agents = agentsIn(realpathSync(folder));
  if (agents.length === 0) return [];
  const ids = new Set(
    database.prepare<[], string>("SELECT id FROM app_records WHERE collection = 'coworkers'").pluck().all(),
  );
  const own = records.known("coworkers", { organization_id, user_id });
  const names = new Set(own.map(({ value }) => value.name.toLowerCase()));
  return agents
    .map((agent) => ({
      ...agent,
      recordId: uuidFrom(JSON.stringify(["shared coworker", organization_id, user_id, folder, agent.id])),
    }))
    .filter(({ recordId, name }) => {
      // Teammates are called by their names.
      const isNew = !ids.has(recordId) && !names.has(name.toLowerCase());
      names.add(name.toLowerCase());
      return isNew;
    });
}

/** Gives the person coworkers of their own from those that come with the folder, all or none. */
export function addSharedCoworkers(
  context: RuntimeContext,
  project_id: string,
  wanted: readonly string[],
): string[] {
  const { directory, database, records } = context;
  const { organization_id, user_id } = projectOf(context, project_id);
  const chosen = sharedCoworkersOf(context, project_id).filter(({ id }) => wanted.includes(id));
  // What a coworker is told stands there before anybody can write to it.
  for (const { recordId, name, description, text } of chosen) {
    const about = [`## ${name}`, ...(description === null ? [] : [description]), text].join("\n\n");
    writeForCoworker(directory, recordId, ".", (own) =>
      replaceFileSync(join(own, "AGENTS.md"), `${about}\n`, { mode: 0o600 }),
    );
  }
  const add = database.transaction(() => {
    for (const { recordId, name } of chosen) {
      const coworker = { version: 1, organization_id, user_id, name, engine: null, model: null } as const;
      records.write("coworkers", recordId, coworker, { if_version: 0 });
    }
  });
  add.immediate();
  return chosen.map(({ id }) => id);
}
