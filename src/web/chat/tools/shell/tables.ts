// The programs that the page can explain, by the names of bash and of PowerShell alike, in lower case.

/**
 * The options of a program that change nothing in what is said of it. With any other one nobody can tell what the program
 * does, and it is shown as it is written.
 */
export interface FlagSpec {
  /** Letters of the short options without a value, and of those with one. */
  readonly switches: string;
  readonly short: string;
  /** Names of the long options, and of those whose value may be the next word. */
  readonly long: ReadonlySet<string>;
  readonly longWithValue: ReadonlySet<string>;
  /** Whether the first operand is a search pattern, a script or a mode, not a path. */
  readonly pattern: boolean;
  /** The options that give the pattern instead. */
  readonly patternShort: string;
  readonly patternLong: ReadonlySet<string>;
}

function names(list: string): ReadonlySet<string> {
  return new Set(list.split(/\s+/).filter((name) => name !== ""));
}

/** `long` marks with "=" what takes a value. */
function options(switches: string, short = "", long = "", pattern: string | null = null): FlagSpec {
  const all = [...names(long)];
  const carriers = [...names(pattern ?? "")];
  return {
    switches,
    short,
    long: new Set(all.map((name) => name.replace("=", ""))),
    longWithValue: new Set(all.flatMap((name) => (name.endsWith("=") ? name.slice(0, -1) : []))),
    pattern: pattern !== null,
    patternShort: carriers.filter((name) => name.length === 1).join(""),
    patternLong: new Set(carriers.filter((name) => name.length > 1)),
  };
}

export const SORT_FLAG_SPEC = options(
  "bdfghiMnRrVcCmsuz",
  "ktSo",
  `key= field-separator= buffer-size= output= reverse numeric-sort human-numeric-sort version-sort general-numeric-sort
   month-sort ignore-case ignore-leading-blanks dictionary-order unique stable check zero-terminated`,
);

export const SED_FLAG_SPEC = options(
  "nErsuzi",
  "efl",
  `expression= file= line-length= in-place quiet silent regexp-extended separate unbuffered null-data posix`,
  "e f expression file",
);

const GREP_OPTIONS = options(
  "0123456789iEFGPvwxclLoqshHnrRzabITUyZ",
  "emABCdD",
  `regexp= max-count= after-context= before-context= context= include= exclude= exclude-dir= label= color colour
   binary-files= devices= directories= ignore-case extended-regexp fixed-strings perl-regexp basic-regexp invert-match
   word-regexp line-regexp count files-with-matches files-without-match only-matching quiet silent no-messages
   no-filename with-filename line-number recursive dereference-recursive null text byte-offset`,
  "e regexp",
);

/** With "--files" and "--type-list" it searches nothing, so that every operand is a path. */
const RG_OPTIONS = options(
  "0123456789iSsFPvwxclLoqHINnUuapz.",
  "egtTmABCjMEdr",
  `regexp= glob= iglob= type= type-not= max-count= after-context= before-context= context= threads= max-columns=
   max-depth= max-filesize= sort= sortr= color= encoding= engine= path-separator= replace= files type-list ignore-case
   smart-case case-sensitive fixed-strings pcre2 invert-match word-regexp line-regexp count count-matches
   files-with-matches files-without-match only-matching quiet with-filename no-filename no-heading heading line-number
   no-line-number multiline unrestricted hidden no-ignore no-ignore-vcs follow text pretty trim stats json null vimgrep`,
  "e regexp files type-list",
);

const LS_OPTIONS = options(
  "aAbBcCdDfFgGhHiklLmnNopqQrRsStuUvxXZ1",
  "IwT",
  `all almost-all author escape ignore-backups directory classify file-type full-time group-directories-first no-group
   human-readable si dereference inode kibibytes numeric-uid-gid literal quote-name reverse recursive size ignore= hide=
   width= tabsize= format= sort= time= time-style= color quoting-style= indicator-style= block-size=`,
);

const PAGER_OPTIONS = options("NSRiFXMeEns", "", "");
const RECURSIVE_CHANGE = options("RvcfhHLP", "", "recursive verbose changes silent quiet no-dereference", "");
const COPY_LONG = `archive force interactive no-clobber no-target-directory preserve recursive strip-trailing-slashes
  suffix= symbolic target-directory= update verbose dereference no-dereference parents link symbolic-link backup`;

/** The programs of bash whose operands are files or folders. */
export const COMMAND_FLAG_SPECS: ReadonlyMap<string, FlagSpec> = new Map([
  ["grep", GREP_OPTIONS],
  ["egrep", GREP_OPTIONS],
  ["fgrep", GREP_OPTIONS],
  ["rg", RG_OPTIONS],
  ["ag", options("0123456789isSwvlLcHnQaur", "ABCGm", "hidden ignore-case literal", "")],
  ["ack", options("0123456789iIwvlLchHnQ", "ABCm", "ignore-case literal", "")],
  ["ls", LS_OPTIONS],
  ["dir", LS_OPTIONS],
  ["ll", LS_OPTIONS],
  ["tree", options("adfilxpsughDFqNQrtcUvACSn", "LPI", "dirsfirst noreport gitignore prune du si")],
  ["head", options("0123456789qvz", "nc", "lines= bytes= quiet silent verbose zero-terminated")],
  [
    "tail",
    options("0123456789fFqvzr", "ncs", "lines= bytes= pid= sleep-interval= follow retry quiet verbose"),
  ],
  ["cat", options("AbeEnstTuv", "", "show-all number-nonblank show-ends number squeeze-blank show-tabs")],
  ["less", PAGER_OPTIONS],
  ["more", PAGER_OPTIONS],
  ["bat", options("npPA", "lr", "plain number paging= style= color= language= line-range= show-all")],
  ["nl", options("p", "bdfhilnsvw", "")],
  ["wc", options("clmLw", "", "bytes chars lines words max-line-length")],
  [
    "uniq",
    options("cdDiuz", "fsw", "count repeated ignore-case unique skip-fields= skip-chars= check-chars="),
  ],
  ["rm", options("rRfidIv", "", "recursive force dir verbose interactive one-file-system preserve-root")],
  ["rmdir", options("pv", "", "parents verbose ignore-fail-on-non-empty")],
  ["unlink", options("")],
  ["shred", options("fuvxz", "ns", "force iterations= size= remove verbose exact zero")],
  ["mv", options("finuvTZb", "tS", COPY_LONG)],
  ["cp", options("aAbdfHilLnPpRrsTuvxXc", "tS", COPY_LONG)],
  ["ln", options("sfnivbLPrTFh", "tS", `${COPY_LONG} relative logical physical`)],
  ["chmod", RECURSIVE_CHANGE],
  ["chown", RECURSIVE_CHANGE],
  ["tee", options("aip", "", "append ignore-interrupts")],
  ["touch", options("acmhf", "rdtA", "no-create no-dereference reference= date= time=")],
  ["mkdir", options("pvZ", "m", "parents verbose mode=")],
  ...["del", "erase", "rd", "md", "ren", "copy", "move", "type"].map((name) => [name, options("")] as const),
  ["truncate", options("co", "sr", "no-create io-blocks size= reference=")],
]);

/** What git's commands that only look may be told; others have them write a file or run a program. */
export const GIT_READ_OPTIONS = options(
  "0123456789abBcCDEFGhilLMmnpqrRsStuUvwxz",
  "",
  `all oneline graph stat shortstat numstat summary name-only name-status cached staged decorate no-decorate pretty= format=
   since= until= after= before= author= committer= grep= follow first-parent merges no-merges reverse date= abbrev-commit
   abbrev= no-abbrev patch no-patch unified= max-count= skip= ignore-all-space ignore-space-change ignore-blank-lines color
   no-color word-diff short long branch branches tags remotes porcelain show-stash ahead-behind untracked-files ignored
   numbered email diff-filter= find-renames find-copies full-history topo-order date-order minimal patience histogram
   no-renames compact-summary dirstat raw check exit-code quiet merge-base always dirty contains= match= others modified
   deleted exclude-standard stage full-name line-number count files-with-matches word-regexp ignore-case show-signature
   no-ext-diff no-textconv left-right cherry-pick cherry`,
);

/** Parameters whose value is no path, those that name paths, and those without a value. */
export const POWERSHELL_VALUE_PARAMETERS = names(
  `filter include exclude depth attributes totalcount head first tail last encoding readcount delimiter stream value
   itemtype type pattern context erroraction newname`,
);
export const POWERSHELL_PATH_PARAMETERS = names("path literalpath filepath destination");
export const POWERSHELL_SWITCH_PARAMETERS = names(
  `recurse force name file directory hidden readonly system raw wait asbytestream followsymlink verbose whatif passthru
   append nonewline noclobber simplematch casesensitive quiet list allmatches container`,
);

/** Change the folder in which the next commands act. */
export const CD_COMMANDS = names("cd chdir set-location sl pushd");

/** Do nothing that a person needs to know. */
export const NEUTRAL_COMMANDS = names(
  "echo printf write-output write-host pwd get-location true false export set clear cls sleep start-sleep",
);

export const DELETE_COMMANDS = names("rm rmdir unlink shred del erase rd remove-item ri");
export const MOVE_COMMANDS = names("mv move ren rename move-item mi rename-item rni");
export const COPY_COMMANDS = names("cp copy copy-item cpi ln");
export const WRITE_COMMANDS = names(
  "tee touch mkdir md truncate chmod chown new-item ni set-content sc add-content ac out-file",
);
/** What follows their path is what they write. */
export const TEXT_AFTER_PATH = names("set-content sc add-content ac out-file");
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

export const FIND_OUTPUT_ARGUMENTS = names("-fprint -fprint0 -fls");
export const FIND_NAME_ARGUMENTS = names("-name -iname -path -ipath -regex -iregex");
/** The other tests that take a value, and what takes none; whatever is missing may run a program. */
export const FIND_VALUE_ARGUMENTS = names(
  "-type -size -mtime -mmin -atime -amin -ctime -cmin -newer -maxdepth -mindepth -user -group -perm -printf",
);
export const FIND_PLAIN_ARGUMENTS = names(
  "-delete -print -print0 -ls -prune -empty -depth -d -xdev -mount -follow -L -H -P -not ! -o -or -a -and ( ) -readable -writable -executable -quit -true -false",
);
