/*
 * Holds the data by which one program can pass for several apps, and the functions that phrase a
 * tool call the way each app would. An entry of SCRIPTED_APPS joins fixed facts with a word
 * function, which turns an action and its subject into a title, an input and perhaps a tool name.
 * Those functions share TITLES and INPUT_FIELDS and differ only where an app departs from them.
 * Nothing here keeps state or runs a command; shell lines are only text for a report.
 */
import type { SessionMode, ToolKind } from "@agentclientprotocol/sdk";
import { quoteForShell } from "@mivo/node/shell-quote";
import type { EngineId } from "@mivo/shared/records/product-fields";

// What tells one scripted app from another: its command, its models and modes, and how it names its tools.

/** Which calls an app makes without asking in a mode; "nothing" refuses to change anything. */
export type Freedom = "read" | "edit" | "everything" | "nothing";

/**
 * A mode of the protocol with the app's own rule for asking added. The ids differ between apps, so
 * decisions should rest on freedom and not on the id.
 */
interface AppMode extends SessionMode {
  readonly freedom: Freedom;
}

export interface AppModel {
  readonly value: string;
  readonly name: string;
  readonly description?: string | undefined;
}

/** What a scripted app can do with a tool. */
export type ToolAction = "read" | "write" | "edit" | "delete" | "search" | "execute" | "fetch" | "helper";

/** A tool call as an app reports it; apps without tool names say everything in the title. */
export interface ToolWording {
  readonly name?: string;
  readonly title: string;
  readonly input: unknown;
}

/**
 * The non-empty tuples for models, modes and efforts let the first item be read without a check.
 * The optional fields mark what only some apps have, and leaving one out means the app lacks it.
 */
export interface ScriptedApp {
  /** The name under which people start it. */
  readonly command: string;
  /** A second program that some apps bring for the protocol; it takes no arguments. */
  readonly protocolCommand?: string;
  readonly title: string;
  /**
   * What --version prints unless the stored condition names another version.
   */
  readonly version: string;
  readonly models: readonly [AppModel, ...AppModel[]];
  readonly modes: readonly [AppMode, ...AppMode[]];
  /** How hard the app can think, the usual way first. */
  readonly efforts?: readonly [string, ...string[]];
  /** Its word for answering faster than usual, where it can. */
  readonly fast?: string;
  /** It says of a call which helper makes it. */
  readonly tellsHelpers?: true;
  /**
   * What the subject is depends on the action: a path for read, write, edit and delete, the text
   * for search, the command line for execute, the address for fetch and the task for helper.
   * Details are further input fields, which not every wording passes on.
   */
  word(action: ToolAction, subject: string, details?: Readonly<Record<string, unknown>>): ToolWording;
}

/**
 * The protocol has no kind for writing a file or for starting a helper, so write counts as "edit"
 * and helper as "other". The kind is the same for every app, however it words the call.
 */
export const ACTION_KINDS: Readonly<Record<ToolAction, ToolKind>> = {
  read: "read",
  write: "edit",
  edit: "edit",
  delete: "delete",
  search: "search",
  execute: "execute",
  fetch: "fetch",
  helper: "other",
};

const TITLES: Readonly<Record<ToolAction, (subject: string) => string>> = {
  read: (path) => `Read ${path}`,
  write: (path) => `Write ${path}`,
  edit: (path) => `Edit ${path}`,
  delete: (path) => `Delete ${path}`,
  search: (text) => `Search for ${text}`,
  execute: (command) => `\`${command}\``,
  fetch: (url) => `Fetch ${url}`,
  helper: (task) => task,
};

/**
 * The input field that carries the subject, unless an app's own fields say otherwise.
 */
const INPUT_FIELDS: Readonly<Record<ToolAction, string>> = {
  read: "file_path",
  write: "file_path",
  edit: "file_path",
  delete: "file_path",
  search: "pattern",
  execute: "command",
  fetch: "url",
  helper: "description",
};

type Wording = ScriptedApp["word"];

const plainWording: Wording = (action, subject, details) => ({
  title: TITLES[action](subject),
  input: { [INPUT_FIELDS[action]]: subject, ...details },
});

/** An app whose tools have names; an action without one is done with the shell. */
const namedWording =
  (
    names: Readonly<Partial<Record<ToolAction, string>>>,
    fields: Partial<typeof INPUT_FIELDS> = {},
  ): Wording =>
  (action, subject, details) => {
    const name = names[action];
    // Only delete and search have a shell form here: anything but delete becomes a grep. A table
    // of names must therefore list every other action. Claude's lacks delete, so deleting a.txt is
    // reported as a Bash call with an rm command, under the title "Delete a.txt". Details are not
    // passed on.
    if (name === undefined) {
      const command =
        action === "delete" ? `rm ${quoteForShell(subject)}` : `grep -rn ${quoteForShell(subject)} .`;
      return { name: names.execute, title: TITLES[action](subject), input: { command } };
    }
    // An app's own field wins: reading a.ts gives { filePath: "a.ts" } for opencode, while its
    // search, which is not in fields, keeps "pattern".
    const field = fields[action] ?? INPUT_FIELDS[action];
    return { name, title: TITLES[action](subject), input: { [field]: subject, ...details } };
  };

/**
 * Reports most actions as calls of one shell tool, whose command is a list of arguments rather
 * than a string. The title still comes from the action, so reading a.txt is "Read a.txt" although
 * the input runs cat.
 */
const codexWording: Wording = (action, subject, details) => {
  const title = TITLES[action](subject);
  const shell = (command: string) => ({
    name: "shell",
    title,
    input: { command: ["bash", "-lc", command], ...details },
  });
  switch (action) {
    case "write":
    case "edit":
      // The input is the bare subject, not an object, so code that reads inputs must not expect
      // fields here. Details are left out.
      return { name: "apply_patch", title, input: subject };
    case "read":
      return shell(`cat ${quoteForShell(subject)}`);
    case "delete":
      return shell(`rm ${quoteForShell(subject)}`);
    case "search":
      return shell(`grep -rn ${quoteForShell(subject)} .`);
    case "execute":
      // The subject is already a command line; quoting it would turn it into a single word.
      return shell(subject);
    default:
      // Fetch and helper end here and so carry no tool name.
      return plainWording(action, subject, details);
  }
};

/**
 * Changes titles only; the input stays that of plainWording. For copilot, writing a.txt is titled
 * "Create file", so the path stands only in file_path. An action without a title of its own
 * spreads undefined, which adds nothing, and keeps the usual one.
 */
const retitled =
  (titles: Partial<typeof TITLES>): Wording =>
  (action, subject, details) => ({
    ...plainWording(action, subject, details),
    ...(titles[action] && { title: titles[action](subject) }),
  });

/**
 * These lists are shared, so a change to one reaches each app that names it; this one serves
 * claude, antigravity and vibe.
 */
const ASK_EDIT_ALL: readonly [AppMode, ...AppMode[]] = [
  { id: "default", name: "Ask first", description: "Asks before it changes anything", freedom: "read" },
  { id: "acceptEdits", name: "Edit files", description: "Asks before it runs commands", freedom: "edit" },
  { id: "plan", name: "Plan", description: "Reads and plans, changes nothing", freedom: "nothing" },
  { id: "bypassPermissions", name: "Never ask", description: "Asks for nothing", freedom: "everything" },
];

const BUILD_PLAN: readonly [AppMode, ...AppMode[]] = [
  { id: "build", name: "Build", description: "Works without asking", freedom: "everything" },
  { id: "plan", name: "Plan", description: "Changes nothing", freedom: "nothing" },
];

const AGENT_PLAN: readonly [AppMode, ...AppMode[]] = [
  { id: "agent", name: "Agent", description: "Asks before it changes anything", freedom: "read" },
  { id: "plan", name: "Plan", description: "Changes nothing", freedom: "nothing" },
  { id: "autopilot", name: "Autopilot", description: "Asks for nothing", freedom: "everything" },
];

/**
 * The type asks for an entry for every engine id, so a new id does not compile until it is
 * described here. The key is what the program takes as its first argument, while command is the
 * file name people start: antigravity is started as agy. An app without protocolCommand speaks the
 * protocol through its main command, with acp or --acp.
 */
export const SCRIPTED_APPS: Readonly<Record<EngineId, ScriptedApp>> = {
  claude: {
    command: "claude",
    protocolCommand: "claude-agent-acp",
    title: "Claude Code",
    version: "2.1.90",
    models: [
      { value: "sonnet", name: "Sonnet" },
      { value: "opus", name: "Opus" },
      { value: "haiku", name: "Haiku" },
    ],
    modes: ASK_EDIT_ALL,
    tellsHelpers: true,
    word: namedWording({
      read: "Read",
      write: "Write",
      edit: "Edit",
      search: "Grep",
      execute: "Bash",
      fetch: "WebFetch",
      helper: "Agent",
    }),
  },
  codex: {
    command: "codex",
    protocolCommand: "codex-acp",
    title: "Codex",
    version: "0.118.0",
    models: [
      { value: "gpt-5-codex", name: "GPT-5 Codex" },
      { value: "gpt-5-mini", name: "GPT-5 mini" },
    ],
    efforts: ["medium", "low", "high"],
    fast: "fast-mode",
    modes: [
      { id: "read-only", name: "Read only", description: "Changes nothing", freedom: "nothing" },
      {
        id: "workspace-write",
        name: "Workspace",
        description: "Asks before it runs commands",
        freedom: "edit",
      },
      {
        id: "agent-full-access",
        name: "Full access",
        description: "Asks for nothing",
        freedom: "everything",
      },
    ],
    word: codexWording,
  },
  copilot: {
    command: "copilot",
    title: "GitHub Copilot",
    version: "1.0.24",
    models: [
      { value: "auto", name: "Auto" },
      { value: "gpt-5-mini", name: "GPT-5 mini" },
    ],
    modes: AGENT_PLAN,
    word: retitled({ write: () => "Create file", execute: (command) => `Run ${command}` }),
  },
  cursor: {
    command: "cursor-agent",
    title: "Cursor",
    version: "2026.03.20",
    models: [
      { value: "auto", name: "Auto" },
      { value: "composer", name: "Composer" },
    ],
    modes: AGENT_PLAN,
    word: retitled({ read: () => "Read File" }),
  },
  opencode: {
    command: "opencode",
    title: "OpenCode",
    version: "1.19.5",
    models: [
      { value: "local/scripted", name: "Scripted" },
      { value: "local/scripted-small", name: "Scripted, small" },
    ],
    modes: BUILD_PLAN,
    word: namedWording(
      {
        read: "read",
        write: "write",
        edit: "edit",
        search: "grep",
        execute: "bash",
        fetch: "webfetch",
        helper: "task",
      },
      { read: "filePath", write: "filePath", edit: "filePath" },
    ),
  },
  antigravity: {
    command: "agy",
    title: "Antigravity",
    version: "1.5.23",
    models: [
      { value: "gemini-pro", name: "Gemini Pro" },
      { value: "gemini-flash", name: "Gemini Flash" },
    ],
    modes: ASK_EDIT_ALL,
    word: plainWording,
  },
  vibe: {
    command: "vibe",
    protocolCommand: "vibe-acp",
    title: "Mistral Vibe",
    version: "2.7.0",
    models: [
      { value: "devstral", name: "Devstral" },
      { value: "devstral-small", name: "Devstral Small" },
    ],
    modes: ASK_EDIT_ALL,
    word: plainWording,
  },
};
