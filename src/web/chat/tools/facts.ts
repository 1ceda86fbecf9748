import { mcpActivity } from "@mivo/shared/tools/classify";
import { readToolInputFields, type ToolInputFields } from "@mivo/shared/tools/input";
import { FILE_INPUT_KEYS, type ToolKind } from "@mivo/shared/tools/tables";
import { readCommandInput } from "./command-input";
import { cutAtField, firstTextField, isPlainText } from "./input-fields";

/** What the texts about a tool call name. Every text stands for something, so that no sentence has a hole. */
export interface ToolFacts {
  /** The number of files; 1 when none is named. */
  readonly count: number;
  /** The file, where the call is about one alone. */
  readonly file: string | null;
  /** What the call looks for in files, or in their names. */
  readonly search: string | null;
  /** Empty for a chat with a folder of its own. */
  readonly project: string;
  /** The folder outside of that one in which it happens; null where it stays inside, or nobody looked. */
  readonly elsewhere: string | null;
  /** The website; of a search in the web the words. */
  readonly site: string;
  readonly searchesWeb: boolean;
  readonly messageKind: "email" | "message";
  readonly recipient: string;
  readonly software: string;
  readonly tool: string;
  /** Listed below a question that only counts. */
  readonly items: readonly string[];
}

export function describeToolFacts(kind: ToolKind, tool: string, input: string, project: string): ToolFacts {
  const toolInput = readToolInputFields(input);
  const field = (...names: readonly string[]) => firstTextField(toolInput, ...names);
  const plainText = isPlainText(input) ? input : "";
  const files = inputPaths(tool, input, toolInput);
  const address = field("url", "uri") ?? plainText;
  const webSearch = kind === "openWebsite" && address === "" ? field("query") : null;
  const site = webSearch ?? websiteOf(address) ?? (address || "site");
  const search = kind === "readFiles" ? field("pattern") : null;
  const recipient = field("to", "recipient") ?? (plainText || "recipient");
  const software = field("package", "software", "name") ?? (tool || plainText || "software");
  const named = plainText || tool;
  const items: Readonly<Record<ToolKind, readonly string[]>> = {
    readFiles: fileItems(files, named),
    editFiles: fileItems(files, named),
    deleteFiles: fileItems(files, named),
    moveFiles: fileItems(files, named),
    runCommand: [readCommandInput(tool, toolInput, input).command || named],
    openWebsite: [site],
    sendMessage: [recipient],
    installSoftware: [software],
    useTool: [named],
  };
  return {
    count: Math.max(files.length, 1),
    search,
    // A search names the folder in which it looks.
    file: files.length === 1 && search === null ? (fileItems(files, "")[0] ?? null) : null,
    project,
    elsewhere: null,
    site,
    searchesWeb: webSearch !== null,
    messageKind: [field("kind"), field("type")].includes("email") ? "email" : "message",
    recipient,
    software,
    tool: tool === "" ? input : mcpActivity(tool)?.service || tool,
    items: items[kind],
  };
}

function fileItems(files: readonly string[], named: string): readonly string[] {
  return files.length === 0 ? [named] : files.map((file) => file.split(/[\\/]/).at(-1) || file);
}

/** The host that an address leads to, with its port; null when it leads to none. */
export function websiteOf(address: string): string | null {
  return URL.canParse(address) ? new URL(address).host || null : null;
}

/** The files that a tool call names. */
export function toolInputPaths(tool: string, input: string): readonly string[] {
  return inputPaths(tool, input, readToolInputFields(input));
}

function inputPaths(tool: string, input: string, toolInput: ToolInputFields): readonly string[] {
  if (isPlainText(input)) return tool === "apply_patch" ? patchedPaths(input) : [];
  return toolInput.fields
    .filter(([name]) => isPathField(name))
    .flatMap(([, value]) => {
      if (value.kind === "list") return value.items;
      return value.kind === "text" ? [value.text] : [];
    })
    .filter((path) => path !== "");
}

function isPathField(name: string): boolean {
  return FILE_INPUT_KEYS.some((key) => key === name);
}

/** "a.txt, b/c.txt"; a list that was cut is not to be trusted. */
function patchedPaths(input: string): readonly string[] {
  const list = input.trim();
  return list === "" || list.endsWith("…") ? [] : list.split(", ").map((path) => path.trim());
}

/** Whether the input ends within the files that it names, so that some may be missing. */
export function pathFieldCut(input: string): boolean {
  const toolInput = readToolInputFields(input);
  return FILE_INPUT_KEYS.some((name) => cutAtField(toolInput, name));
}

/** A task as it stands within a sentence: "Check the dates." becomes "check the dates", "PDF export" stays. */
export function lowerFirst(text: string): string {
  const task = text.replace(/\.$/, "");
  const isAcronym = /^.\p{Lu}/u.test(task);
  return isAcronym ? task : task.charAt(0).toLowerCase() + task.slice(1);
}
