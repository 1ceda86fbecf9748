import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, delimiter, dirname, isAbsolute, join } from "node:path";
import { isFolder } from "../folders/own-folders";
import { repositoryTop } from "../folders/repository";
import { isWithin } from "../folders/work-folders";
import { type Environment, findCommand } from "../harness/environment";
import type { Mount } from "../harness/fence";
import { findByPattern } from "./patterns";
import { behindLinks, readByShells, wholeOf } from "./programs-in-home";
import { entriesOf, realPath } from "./real-path";
import { OBEYED_IN_HOME, type OwnFolder, RUNS_FROM_CACHE, whatRunsLater } from "./runs-later";

// What runs later, outside every fence, can only be read in one. Much of that lies in the person's home folder itself, or
// would lie there under a name that is not taken yet. So nothing there changes but what is in its folders.

const words = (text = ""): readonly string[] => text.split(" ").filter(Boolean);

/** Whatever is put there starts by itself or in another program's place, so they are there to be closed. */
const STARTS = [
  ".config/autostart",
  ".config/environment.d",
  ".config/plasma-workspace/env",
  ".config/systemd",
  ".local/bin",
  ".local/lib",
  ".local/share/applications",
  ".local/share/bash-completion",
  ".local/share/dbus-1",
  ".local/share/systemd",
];
/** In these some things run later and others do not. */
const MIXED = [".config", ".local", ".local/share", ".cargo", ".bun", ".deno", ".npm-global"];

/** Programs make these at their first start, and could not here, or run what they find there. */
const NEEDED: Readonly<Record<string, string>> = {
  claude: ".claude",
  codex: ".codex",
  copilot: ".copilot",
  "cursor-agent": ".cursor",
  agy: ".antigravity .gemini",
  vibe: ".vibe",
  npm: ".mcp-auth",
  java: ".gradle .m2",
  cargo: ".cargo",
  dotnet: ".dotnet .nuget",
  bun: ".bun",
  gdb: ".config/gdb",
};

/** Many programs keep something in these. */
const SHARED: ReadonlySet<string> = new Set([
  ...[...MIXED, ".cache", ".local/state", ".npm", ".bun/install"],
  ...[...Object.values(NEEDED), ...Object.keys(OBEYED_IN_HOME)].flatMap(words),
]);

/** Where the person has put such folders. */
const PLACES = [
  "XDG_CACHE_HOME",
  "XDG_CONFIG_HOME",
  "XDG_DATA_HOME",
  "XDG_STATE_HOME",
  ...Object.values(OBEYED_IN_HOME).flatMap(({ variable }) => variable ?? []),
];

function emptyFile(name: string): string {
  // Without this member Copilot takes no servers from anywhere.
  if (name === "mcp-config.json") return '{ "mcpServers": {} }\n';
  return name.endsWith(".json") ? "{}\n" : "";
}

function make(path: string, text: string | null = null): void {
  if (existsSync(path)) return;
  try {
    if (text === null) mkdirSync(path, { recursive: true, mode: 0o700 });
    else writeFileSync(path, text, { flag: "wx", mode: 0o600 });
  } catch {
    // It is a link that leads nowhere, or the person keeps the folder closed.
  }
}

function makeWhatIsNeeded(home: string, engines: string, environment: Environment): void {
  make(join(engines, "codex"));
  // Mivo brings npm along.
  for (const name of [...STARTS, ".cache", ".local/state", ".npm"]) make(join(home, name));
  for (const path of PLACES.map((name) => environment[name] ?? ""))
    if (isAbsolute(path) && isWithin(home, realPath(path))) make(path);
  for (const [command, names] of Object.entries(NEEDED)) {
    const missing = words(names).filter((name) => !existsSync(join(home, name)));
    if (missing.length > 0 && findCommand(command, environment) !== null)
      for (const name of missing) make(join(home, name));
  }
}

/** Claude Code names them after the place of work; what it does to names that are longer only it knows. */
const LONGEST_NAME = 200;

/** Where an app keeps what it remembers of these folders and of the repositories around them; none where that is not known. */
function memoriesOf(folder: string, works: readonly string[]): readonly string[] {
  const places = works.flatMap((work) => [work, repositoryTop(work) ?? work]);
  const names = places.map((place) => place.replace(/[^a-z\d]/gi, "-"));
  return names.some(({ length }) => length > LONGEST_NAME)
    ? []
    : [...new Set(names)].map((name) => join(folder, name));
}

/** Which of them an app uses may change with the next sign-in. */
const placesOf = (
  name: string,
  variable: string,
  home: string,
  engines: string,
  environment: Environment,
) => [
  ...new Set(
    [join(home, name), environment[variable] ?? "", join(engines, name.slice(1))]
      .filter(isFolder)
      .map(realPath),
  ),
];

/** The folders to which AI apps and others write all the time, with what they obey there and remember of these places of work. */
function foldersOfApps(home: string, engines: string, environment: Environment, works: readonly string[]) {
  return Object.entries(OBEYED_IN_HOME).flatMap(([name, { variable = "", ...own }]) =>
    placesOf(name, variable, home, engines, environment).map((folder) => {
      for (const file of words(own.files)) make(join(folder, file), emptyFile(file));
      for (const inner of words(own.folders)) make(join(folder, inner));
      const memories = own.memories === undefined ? [] : memoriesOf(join(folder, own.memories), works);
      for (const path of memories) make(path);
      const names = words(`${own.files} ${own.folders} ${own.found}`).map((one) => join(folder, one));
      const apart = words(own.apart).map((one) => join(folder, one));
      for (const path of apart) make(path);
      return { folder, memories, apart, obeyed: [...names, ...memories.map(dirname)] };
    }),
  );
}

/** Has the apps keep their conversations in a folder of the chat's own, and what they remember of a place where it was. */
export function apartConversations(
  environment: Environment,
  engines: string,
  works: readonly string[],
  chat: string,
): readonly Mount[] {
  const home = realPath(environment.HOME || homedir());
  make(chat);
  const own = realPath(chat);
  const apart = ([name, { variable = "", conversations, memories }]: [string, OwnFolder]): Mount[] =>
    placesOf(name, variable, home, engines, environment).flatMap((folder) => {
      const at = (inner: string) => join(own, name.slice(1), inner);
      const remembered = memories === undefined ? [] : memoriesOf(join(folder, memories), works);
      // What it remembers is mounted within.
      if (memories !== undefined) make(at(join(memories, "memory")));
      return [
        ...words(conversations).map((inner) => ["--bind", join(folder, inner), at(inner)] as const),
        ...remembered.flatMap((path) => [
          ["--bind", path, at(memories ?? "")] as const,
          ["--bind", join(path, "memory")] as const,
        ]),
      ];
    });
  const mounts = Object.entries(OBEYED_IN_HOME).flatMap(apart);
  for (const [, path, source = path] of mounts) {
    make(path);
    make(source);
  }
  return [["--bind", own], ...mounts.filter(([, path]) => isFolder(path))];
}

/**
 * How a fence shows the person's home. `engines`: where AI apps have folders of Mivo's own; `works`: the real folders where
 * the coworker works, which stay open.
 */
export function fencedHome(
  environment: Environment,
  engines: string,
  works: readonly string[],
): readonly Mount[] {
  const home = realPath(environment.HOME || homedir());
  if (home === dirname(home) || !isFolder(home)) return [];
  makeWhatIsNeeded(home, engines, environment);

  const mixed = foldersOfApps(home, engines, environment, works);
  const isMixed = (path: string) => mixed.some(({ folder }) => folder === path);
  const runsLater = whatRunsLater(environment);
  const below = (name: string) => entriesOf(join(home, name)).map((entry) => join(home, name, entry.name));
  const programs = [join(home, ".local/bin"), ...(environment.PATH ?? "").split(delimiter)].filter(
    (path) => isAbsolute(path) && isWithin(home, realPath(path)),
  );
  // Beside its programs pnpm keeps what all projects share.
  const packages = programs
    .filter((path) => basename(path) === "pnpm")
    .map((path) => join(realPath(path), "store"));
  for (const path of packages) make(path);
  const further = [...behindLinks(programs), ...readByShells(home, environment)]
    .filter((path) => isWithin(home, path))
    .map((path) => wholeOf(path, home, SHARED));
  const isWork = works.some((folder) => isWithin(folder, home));
  // Whoever works in the whole home has not been given what runs later there.
  const projects = works.filter((folder) => !isWithin(folder, home));
  const closed = [
    ...["", ...MIXED].flatMap(below).filter((path) => runsLater(path)),
    ...programs,
    ...further,
    ...mixed.flatMap(({ obeyed }) => obeyed),
    ...RUNS_FROM_CACHE.flatMap(
      (pattern) => findByPattern(pattern, environment.XDG_CACHE_HOME || join(home, ".cache")) ?? [],
    ),
  ]
    .filter((path) => existsSync(path))
    // A link stands for what it leads to.
    .map(realPath)
    .filter((path) => !isMixed(path) && ![home, ...works].some((folder) => isWithin(path, folder)))
    .filter((path) => !projects.some((folder) => isWithin(folder, path)));

  const open = entriesOf(home)
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => join(home, name))
    .filter((path) => existsSync(path) && (isMixed(path) || !runsLater(path)));
  const isOpen = (path: string) =>
    isWork || !isWithin(home, path) || open.some((folder) => isWithin(folder, path));
  return [
    ...(isWork ? [] : [["--ro-bind", home] as const, ...open.map((path) => ["--bind", path] as const)]),
    ...[...new Set(closed)].filter(isOpen).map((path) => ["--ro-bind", path] as const),
    ...[...packages, ...mixed.flatMap(({ memories }) => memories)]
      .filter(isFolder)
      .map((path) => ["--bind", path] as const),
    ...mixed
      .flatMap(({ apart }) => apart)
      .filter(isFolder)
      .map((path) => ["--tmpfs", realPath(path)] as const),
  ];
}
