// The programs that the page can explain, by the names of bash and of PowerShell alike, in lower case.

/** How a program reads its options; what is not listed takes no value. */
export interface FlagSpec {
  /** Letters of the short options that take a value. */
  readonly short: string;
  /** Names of the long options that take a value. */
  readonly long: ReadonlySet<string>;
  /** Whether the first operand is a search pattern or a script, not a path. */
  readonly pattern: boolean;
  /** The options that give the pattern instead. */
  readonly patternShort: string;
  readonly patternLong: ReadonlySet<string>;
}

function names(list: string): ReadonlySet<string> {
  return new Set(list.split(" ").filter((name) => name !== ""));
}

function valueOptions(short = "", long = ""): FlagSpec {
  return { short, long: names(long), pattern: false, patternShort: "", patternLong: new Set() };
}

function patternOptions(short = "", long = "", patternShort = "", patternLong = ""): FlagSpec {
  return { short, long: names(long), pattern: true, patternShort, patternLong: names(patternLong) };
}

export const SORT_FLAG_SPEC = valueOptions(
  "ktSTo",
  "key field-separator buffer-size temporary-directory output parallel batch-size compress-program files0-from",
);

export const SED_FLAG_SPEC = patternOptions("efl", "expression file line-length", "ef", "expression file");

const GREP_OPTIONS = patternOptions(
  "efmABCdD",
  "regexp file max-count after-context before-context context include exclude exclude-dir exclude-from label color colour binary-files devices directories",
  "ef",
  "regexp file",
);

/** With "--files" and "--type-list" it searches nothing, so that every operand is a path. */
const RG_OPTIONS = patternOptions(
  "efgtTmABCjMEdr",
  "regexp file glob iglob type type-not type-add max-count after-context before-context context threads max-columns max-depth max-filesize sort sortr color colors encoding engine pre pre-glob path-separator ignore-file replace",
  "ef",
  "regexp file files type-list",
);

const LS_OPTIONS = valueOptions(
  "IwT",
  "ignore hide width tabsize format sort time time-style color quoting-style indicator-style block-size",
);

/** The programs of bash that only read, and whose operands are found by their options. */
export const READ_COMMAND_OPTIONS: ReadonlyMap<string, FlagSpec> = new Map([
  ["grep", GREP_OPTIONS],
  ["egrep", GREP_OPTIONS],
  ["fgrep", GREP_OPTIONS],
  ["rg", RG_OPTIONS],
  ["ag", patternOptions()],
  ["ack", patternOptions()],
  ["ls", LS_OPTIONS],
  ["dir", LS_OPTIONS],
  ["tree", valueOptions("LPIo")],
  ["head", valueOptions("nc", "lines bytes")],
  ["tail", valueOptions("nc", "lines bytes pid sleep-interval")],
  ["cat", valueOptions()],
  ["less", valueOptions()],
  ["more", valueOptions()],
  ["bat", valueOptions()],
  ["nl", valueOptions()],
  ["wc", valueOptions("", "files0-from")],
  ["uniq", valueOptions("fsw", "skip-fields skip-chars check-chars")],
]);

export const POWERSHELL_VALUE_PARAMETERS = names(
  "path literalpath filter include exclude depth attributes totalcount head first tail last encoding readcount delimiter stream",
);
export const POWERSHELL_SWITCH_PARAMETERS = names(
  "recurse force name file directory hidden readonly system raw wait asbytestream followsymlink",
);

/** Change the folder in which the next commands act. */
export const CD_COMMANDS = names("cd chdir set-location sl pushd");

/** Do nothing that a person needs to know. */
export const NEUTRAL_COMMANDS = names(
  "popd echo printf write-output write-host pwd get-location true false export set clear cls sleep start-sleep",
);

export const DELETE_COMMANDS = names("rm rmdir unlink shred del erase rd remove-item ri");
export const MOVE_COMMANDS = names("mv move ren rename move-item mi rename-item rni");
export const WRITE_FIRST_COMMANDS = names(
  "tee touch mkdir md truncate new-item ni set-content sc add-content ac out-file",
);
export const WRITE_LAST_COMMANDS = names("cp copy copy-item cpi ln chmod chown");
export const LIST_COMMANDS = names("ls dir ll tree get-childitem gci");
export const READ_COMMANDS = names("cat type get-content gc head tail less more bat nl wc uniq");
export const SEARCH_COMMANDS = names("grep egrep fgrep rg ag ack findstr select-string sls");

export const NODE_PACKAGE_MANAGERS = names("npm pnpm yarn bun");
export const NODE_INSTALL_SUBCOMMANDS = names("install i ci add");
/** The other package managers, each with what installs. */
export const INSTALL_SUBCOMMANDS: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ["pip", names("install")],
  ["pip3", names("install")],
  ["uv", names("add sync pip")],
  ["apt", names("install")],
  ["apt-get", names("install")],
  ["brew", names("install")],
  ["winget", names("install")],
  ["choco", names("install")],
  ["scoop", names("install")],
  ["gem", names("install")],
  ["cargo", names("install add")],
  ["go", names("install get")],
  ["composer", names("install require")],
  ["dotnet", names("add restore")],
]);
export const INSTALL_COMMANDS = names("install-module install-package");

export const SCRIPT_RUNNERS = names("npx bunx pnpx make just node deno tsx ts-node ruby perl php");
export const SCRIPT_FILE_PATTERN = /\.(?:sh|ps1|py|js|mjs|cjs|ts|rb|pl|bat|cmd)$/i;
/** Run a script, a module or a piece of code that is given with the command. */
export const INTERPRETERS = names("python python3 py bash sh zsh pwsh powershell");

const NODE_CODE = /^(?:-p?e|-p|--eval|--print)(?:=|$)/;
const SHELL_CODE = /^-\w*c$/;
const POWERSHELL_CODE = /^-(?:c|command|e|ec|enc|encodedcommand)$/i;
/** The option behind which each of them finds code instead of a file. */
export const CODE_OPTIONS: ReadonlyMap<string, RegExp> = new Map([
  ["node", NODE_CODE],
  ["tsx", NODE_CODE],
  ["ts-node", NODE_CODE],
  ["deno", /^eval$/],
  ["ruby", /^-\w*e/],
  ["perl", /^-\w*e/i],
  ["php", /^-r/],
  ["python", /^-\w*c/],
  ["python3", /^-\w*c/],
  ["py", /^-\w*c/],
  ["bash", SHELL_CODE],
  ["sh", SHELL_CODE],
  ["zsh", SHELL_CODE],
  ["pwsh", POWERSHELL_CODE],
  ["powershell", POWERSHELL_CODE],
]);

export const GIT_READ_SUBCOMMANDS = names("log show diff status blame shortlog describe");
/** These only read as long as no other word follows them. */
export const GIT_READ_FLAGS: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ["branch", names("-a -r -l -v -vv --list --all --remotes --verbose --show-current")],
  ["tag", names("-l -n --list")],
  ["reflog", names("show")],
]);

export const FIND_EXEC_ARGUMENTS = names("-exec -execdir -ok -okdir");
export const FIND_OUTPUT_ARGUMENTS = names("-fprint -fprint0 -fprintf -fls");
export const FIND_NAME_ARGUMENTS = names("-name -iname -path -ipath -regex -iregex");
