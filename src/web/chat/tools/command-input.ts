import type { ToolInputFields, ToolInputValue } from "@mivo/shared/tools/input";
import { COMMAND_INPUT_KEYS } from "@mivo/shared/tools/tables";
import { type InputEntry, inputEntries, isPlainText, valueText } from "./input-fields";
import { commandBaseName } from "./shell/args";
import { isKnownPlace } from "./shell/classify";

/** What a call would have a shell run. */
interface CommandInput {
  /** Empty where the input names none. */
  readonly command: string;
  readonly powershell: boolean;
  /** The folder in which it runs, as the call names it. */
  readonly folder: string | null;
  /** Only the beginning of the input is known. */
  readonly cut: boolean;
  /** All that the call gives, where that is more than one command: an AI app may make anything of it. */
  readonly entries: readonly InputEntry[] | null;
}

/** Fields that tell when, how long and what for a command runs. */
const BESIDE_THE_COMMAND: ReadonlySet<string> = new Set([
  "description",
  "justification",
  "timeout",
  "timeout_ms",
  "run_in_background",
  "is_background",
  "mode",
  "shellId",
  "login",
]);

const FOLDER_FIELDS = ["workdir", "cwd"] as const;

/** Reads the command from the field that the Runtime judges a call by. */
export function readCommandInput(tool: string, toolInput: ToolInputFields, input: string): CommandInput {
  const powershell = tool === "PowerShell";
  if (isPlainText(input)) {
    const text = input.trim();
    const cut = text.endsWith("…");
    return { command: text.replace(/…$/, ""), powershell, folder: null, cut, entries: null };
  }
  const { fields, cut } = toolInput;
  const fieldNamed = (names: readonly string[]) =>
    names.map((name) => fields.find(([field, value]) => field === name && isGiven(value))).find(Boolean);
  const given = fieldNamed(COMMAND_INPUT_KEYS);
  const place = fieldNamed(FOLDER_FIELDS);
  const command = given ? commandText(given[1]) : "";
  const isSaid = (field: (typeof fields)[number]) =>
    field === given || field === place || BESIDE_THE_COMMAND.has(field[0]) || !isGiven(field[1]);
  const others = fields.filter((field) => !isSaid(field) && valueText(field[1], " ") !== command);
  const isWhole = given !== undefined && others.length === 0;
  const entries = isWhole ? null : inputEntries({ fields: given ? [given, ...others] : others, cut });
  const script = given?.[1].kind === "list" && !given[1].source ? unwrapShellCall(given[1].items) : null;
  const folder = place ? valueText(place[1], " ") : null;
  return { command, powershell, ...script, folder, cut, entries: entries?.length === 0 ? null : entries };
}

/** The words of a command, each of them as a shell would have to be given it. */
const commandText = (value: ToolInputValue): string =>
  value.kind === "list" && value.source === undefined
    ? value.items
        .map((word) => (/^[\w@%+=:,./-]+$/.test(word) ? word : `'${word.replaceAll("'", "'\\''")}'`))
        .join(" ")
    : valueText(value, " ");

const isGiven = (value: ToolInputValue): boolean =>
  value.kind === "other" ? !/^(?:null|false|[\d.]+)$/.test(value.text) : valueText(value, "") !== "";

interface Shell {
  readonly powershell: boolean;
  readonly scriptFlags: readonly string[];
}

const POSIX_SHELL: Shell = { powershell: false, scriptFlags: ["-c", "-lc"] };
const POWERSHELL: Shell = { powershell: true, scriptFlags: ["-command", "-noprofile -command"] };
const SHELL_WRAPPERS: ReadonlyMap<string, Shell> = new Map([
  ["sh", POSIX_SHELL],
  ["bash", POSIX_SHELL],
  ["zsh", POSIX_SHELL],
  ["dash", POSIX_SHELL],
  ["pwsh", POWERSHELL],
  ["powershell", POWERSHELL],
]);

/** The script within a call such as ["bash", "-lc", "ls"]. */
function unwrapShellCall(words: readonly string[]): Pick<CommandInput, "command" | "powershell"> | null {
  const [program = ""] = words;
  const shell = isKnownPlace(program) ? SHELL_WRAPPERS.get(commandBaseName(program)) : undefined;
  const command = words.at(-1);
  const flags = words.slice(1, -1).join(" ").toLowerCase();
  if (shell === undefined || command === undefined || !shell.scriptFlags.includes(flags)) return null;
  return { command, powershell: shell.powershell };
}
