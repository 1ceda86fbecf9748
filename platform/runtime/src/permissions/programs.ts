import type { Act } from "./effects";
import { type Options, optionNames, type Roles, rolesOf } from "./options";
import { isPlainJq } from "./plain-scripts";

// What is known of programs. Whatever is missing here, an option too, may do anything.

const names = (list: string): readonly string[] => list.split(/\s+/).filter(Boolean);
const each = <T>(list: string, value: T) => names(list).map((name) => [name, value] as const);

interface Description extends Options {
  /** What happens to the paths among its arguments. */
  readonly act: Act;
  /** What happens to the last path instead. */
  readonly last?: Act;
  /** Also to all that lies below them: always, or with one of these options. */
  readonly deep?: true | string;
  /** With these it also goes where links below lead. */
  readonly follows?: true | string;
  /** It changes them as well: always, or with one of these options. */
  readonly edits?: true | string;
  /** The first argument is no path but a text, unless one of these options gives it. */
  readonly text?: string;
  /** With such an argument it does something else; where it takes a text, with such a text. */
  readonly unlike?: Pick<RegExp, "test">;
  /** An argument that it takes apart in another way than most programs. */
  readonly odd?: RegExp;
  /** Links stay links where everything goes: always, or with one of these options. */
  readonly keepsLinks?: true | string;
  /** What had the name before is gone: always, or with one of these options. */
  readonly replaces?: true | string;
  /** It tells names and sizes and shows no file: always, or with one of these options. */
  readonly tells?: true | string;
  /** Without a path it takes the folder it runs in: always, with what makes it go deep, or unless it gets its input. */
  readonly takesFolder?: "always" | "deep" | "alone";
  /** It has further options that run programs, so that no word may be left open. */
  readonly isMighty?: true;
}

export interface FileProgram
  extends Omit<Description, "deep" | "follows" | "edits" | "text" | "keepsLinks" | "replaces" | "tells"> {
  readonly roles: Roles;
  readonly deep: true | readonly string[];
  readonly follows: true | readonly string[];
  readonly edits: true | readonly string[];
  readonly keepsLinks: true | readonly string[];
  readonly replaces: true | readonly string[];
  readonly tells: true | readonly string[];
  readonly text: readonly string[] | null;
}

function fileProgram({
  deep,
  follows,
  edits,
  keepsLinks,
  replaces,
  tells,
  text,
  ...program
}: Description): FileProgram {
  const listed = (list: true | string | undefined) => (list === true ? true : optionNames(list));
  return {
    ...program,
    roles: rolesOf(program),
    deep: listed(deep),
    follows: listed(follows),
    edits: listed(edits),
    keepsLinks: listed(keepsLinks),
    replaces: listed(replaces),
    tells: listed(tells),
    text: text === undefined ? null : optionNames(text),
  };
}

const GREP: Description = {
  act: "read",
  text: "-ef --regexp --file",
  deep: "-rR --recursive --dereference-recursive",
  follows: "-R --dereference-recursive",
  takesFolder: "deep",
  flags: `-ivnrRlLcohHwxFEPGsqaIzZyTbUu# --color --colour --count --line-number --ignore-case --files-with-matches
    --files-without-match --only-matching --recursive --dereference-recursive --word-regexp --line-regexp --invert-match
    --no-messages --quiet --silent --text --no-filename --with-filename --fixed-strings --extended-regexp --perl-regexp
    --null --initial-tab --line-buffered --byte-offset`,
  texts: `-eABCm --regexp --include --exclude --exclude-dir --max-count --context --before-context --after-context --label
    --binary-files`,
  reads: "-f --file",
};
const RG: Description = {
  act: "read",
  text: "-ef --regexp --file --files --type-list",
  deep: true,
  takesFolder: "alone",
  isMighty: true,
  flags: `-iSsnNlcvwxFoHIquaUpP0. --files --type-list --hidden --no-ignore --no-ignore-vcs --heading --no-heading --json
    --stats --column --vimgrep --count --count-matches --line-number --no-line-number --ignore-case --smart-case
    --case-sensitive --files-with-matches --files-without-match --only-matching --word-regexp --fixed-strings --multiline
    --multiline-dotall --pcre2 --no-messages --invert-match --pretty --trim --null --text --no-filename
    --with-filename --quiet`,
  texts: `-eABCgtTmMjErd --regexp --after-context --before-context --context --glob --iglob --type --type-not --max-count
    --max-columns --max-depth --max-filesize --threads --replace --sort --sortr --color --colors --encoding
    --path-separator`,
  reads: "-f --file",
};
const COPIES =
  "-pfinvuLPdxTbC --preserve --no-clobber --force --interactive --verbose --update --no-target-directory";

/** Programs whose words are paths, but for their options. */
export const FILE_PROGRAMS: ReadonlyMap<string, FileProgram> = new Map(
  Object.entries<Description>({
    cat: {
      act: "read",
      flags: "-AbeEnstTuvl --show-all --number --number-nonblank --squeeze-blank --show-ends",
    },
    head: { act: "read", flags: "-qvz# --quiet --silent --verbose", texts: "-nc --lines --bytes" },
    tail: {
      act: "read",
      flags: "-fFqvzr# --follow --quiet --silent --retry --verbose",
      texts: "-ncs --lines --bytes --pid --sleep-interval",
    },
    "less more": { act: "read", flags: "-FRXSNnisEeMmqQd#", unlike: /^\+/ },
    "bat batcat": {
      act: "read",
      flags: "-pAnf --plain --number --show-all",
      texts:
        "-lrH --language --line-range --style --paging --color --theme --wrap --decorations --tabs --highlight-line",
      isMighty: true,
    },
    nl: { act: "read", flags: "-p", texts: "-bdfhilnsvw --body-numbering --number-width --number-format" },
    wc: { act: "read", flags: "-clLmw --lines --words --chars --bytes --max-line-length" },
    cut: {
      act: "read",
      flags: "-snz --complement --only-delimited",
      texts: "-bcdf --bytes --characters --delimiter --fields --output-delimiter",
    },
    paste: { act: "read", flags: "-sz --serial", texts: "-d --delimiters" },
    join: { act: "read", flags: "-iz --header --ignore-case", texts: "-aejovt12" },
    comm: { act: "read", flags: "-123iz --check-order --nocheck-order --total", texts: "--output-delimiter" },
    cmp: {
      act: "read",
      flags: "-bls --silent --quiet --verbose --print-bytes",
      texts: "-in --ignore-initial --bytes",
    },
    "tac rev": { act: "read", flags: "-br", texts: "-s --separator" },
    strings: { act: "read", unlike: /^@/, flags: "-afw", texts: "-ntes --bytes --radix --encoding" },
    od: {
      act: "read",
      flags: "-abcdfilosxvw --output-duplicates --width",
      texts: "-AtNjS --format --address-radix",
    },
    hexdump: { act: "read", flags: "-bcCdovx", texts: "-ns" },
    xxd: { act: "read", last: "edit", flags: "-abepiruE", texts: "-cglsoR" },
    file: { act: "read", flags: "-bikLhNrvz0 --brief --mime --mime-type --mime-encoding --dereference" },
    "md5sum sha1sum sha224sum sha256sum sha384sum sha512sum shasum cksum b2sum": {
      act: "read",
      flags: "-btz --binary --text --tag --zero",
      texts: "-a --algorithm",
    },
    base64: { act: "read", flags: "-dD --decode --ignore-garbage", texts: "-wb --wrap --break" },
    "readlink realpath": {
      act: "read",
      flags: "-efmnsqzLP --canonicalize --no-newline --quiet --strip --no-symlinks",
      texts: "--relative-to --relative-base",
    },
    column: {
      act: "read",
      flags: "-txneJL --table --fillrows",
      texts: "-scNoRHW --separator --columns --output-separator",
    },
    "fold fmt": {
      act: "read",
      flags: "-bcstu --spaces --bytes --split-only --uniform-spacing",
      texts: "-wgp --width --goal",
    },
    "expand unexpand": { act: "read", flags: "-ai --initial --all", texts: "-t --tabs" },
    bc: { act: "read", flags: "-lqs --mathlib --quiet" },
    stat: {
      act: "read",
      flags: "-LftxlsqnF --dereference --file-system --terse",
      texts: "-c --format --printf",
    },
    jq: {
      act: "read",
      text: "",
      unlike: { test: (filter) => !isPlainJq(filter) },
      flags: `-rcnsSMCejRa --raw-output --raw-input --compact-output --null-input --slurp --sort-keys --exit-status --tab
        --join-output --color-output --monochrome-output --ascii-output`,
      texts: "--indent",
      pairs: "--arg --argjson",
    },
    sort: {
      act: "read",
      flags: `-bdfghiMnRrVcCmsuz --ignore-case --numeric-sort --human-numeric-sort --version-sort --general-numeric-sort
        --reverse --unique --stable --check --merge --zero-terminated --random-sort --ignore-leading-blanks --month-sort
        --dictionary-order`,
      texts: "-kSt --key --field-separator --buffer-size --parallel",
      writes: "-oT --output --temporary-directory",
      isMighty: true,
    },
    shuf: {
      act: "read",
      flags: "-rez --echo --repeat",
      texts: "-ni --head-count --input-range",
      writes: "-o --output",
    },
    uniq: {
      act: "read",
      last: "edit",
      flags: "-cdDuiz --count --repeated --unique --ignore-case",
      texts: "-fsw --skip-fields --skip-chars --check-chars",
    },
    diff: {
      act: "read",
      // Of two folders it shows the files even without "-r".
      deep: true,
      follows: true,
      flags: `-abBdcefinNpqrsTtuwyZE# --brief --report-identical-files --unified --context --side-by-side --recursive
        --new-file --ignore-case --ignore-all-space --ignore-space-change --ignore-blank-lines --color --text
        --suppress-common-lines --minimal --strip-trailing-cr`,
      texts: "-UCxIFLW --exclude --ignore-matching-lines --label --width",
      reads: "-X --exclude-from",
    },
    "ls dir ll": {
      act: "read",
      follows: "-L",
      deep: "-R --recursive",
      tells: "-d --directory",
      takesFolder: "always",
      flags: `-aAbBcCdfFgGhHiklLmnNopqQrRsStuUvxXZe@# --all --almost-all --author --color --directory --classify --full-time
        --group-directories-first --human-readable --inode --no-group --numeric-uid-gid --recursive --reverse --size --si
        --zero`,
      texts:
        "-IwT --ignore --hide --width --sort --time --time-style --format --quoting-style --block-size --indicator-style",
    },
    tree: {
      act: "read",
      follows: "-l",
      takesFolder: "always",
      flags: `-adfilshDCnpugQNqFrtvcUAJXS --dirsfirst --noreport --gitignore --prune --si --du --inodes --filesfirst --ignore-case`,
      texts: "-LPI --filelimit --charset --timefmt --sort",
      writes: "-o",
      // The text is always the next word, and all letters are options.
      odd: /^-\w*[LPIo](?!\d*$)/,
    },
    "du df": {
      act: "read",
      tells: true,
      follows: "-L",
      takesFolder: "always",
      flags: `-0abcDhHiklLmPsSTx# --all --bytes --total --human-readable --summarize --separate-dirs --one-file-system --si
        --apparent-size --print-type --inodes --local`,
      texts: "-BdtI --block-size --max-depth --threshold --exclude --time --type --exclude-type --output",
    },
    "grep egrep fgrep zgrep": GREP,
    rg: RG,
    "ag ack": { ...RG, flags: "-ilLnswQvcoaHhu", texts: "-ABCgGm", reads: "" },
    touch: {
      act: "edit",
      flags: "-acfhm --no-create --no-dereference",
      texts: "-dt --date --time",
      reads: "-r --reference",
    },
    mkdir: { act: "edit", flags: "-pv --parents --verbose", texts: "-m --mode" },
    tee: { act: "edit", flags: "-aip --append --ignore-interrupts" },
    truncate: {
      act: "edit",
      replaces: "-s --size",
      flags: "-co --no-create --io-blocks",
      texts: "-s --size",
      reads: "-r --reference",
    },
    "chmod chown chgrp": {
      act: "edit",
      text: "--reference",
      deep: "-R --recursive",
      flags: "-RcfhvHLP --recursive --changes --quiet --verbose --no-dereference --dereference",
      texts: "--from",
      reads: "--reference",
    },
    "rm unlink rmdir": {
      act: "delete",
      deep: true,
      flags: `-dfiIPRrvWxp --recursive --force --verbose --dir --interactive --one-file-system --preserve-root --parents
        --ignore-fail-on-non-empty`,
    },
    shred: {
      act: "delete",
      edits: true,
      flags: "-fuvxz --force --remove --verbose --exact --zero",
      texts: "-ns --iterations --size",
    },
    mv: {
      act: "move",
      last: "edit",
      deep: true,
      keepsLinks: true,
      replaces: true,
      flags: `${COPIES} --backup`,
      texts: "-S --suffix",
      into: "-t --target-directory",
    },
    cp: {
      act: "read",
      last: "edit",
      deep: "-rRa --recursive --archive",
      follows: "-LH --dereference",
      keepsLinks: "-rRadP --recursive --archive --no-dereference",
      replaces: "--remove-destination",
      flags: `-rRaH --recursive --archive ${COPIES} --dereference --no-dereference --parents --backup --one-file-system
        --reflink --sparse --remove-destination`,
      texts: "-S --suffix",
      into: "-t --target-directory",
    },
    install: {
      act: "read",
      last: "edit",
      edits: "-d --directory",
      replaces: true,
      flags: "-dDcCpsvb --directory --compare --preserve-timestamps --verbose",
      texts: "-mogS --mode --owner --group --suffix",
      into: "-t --target-directory",
    },
  }).flatMap(([list, program]) => each(list, fileProgram(program))),
);

/** Look at the computer or at their own words, and change nothing outside the shell. */
export const HARMLESS_PROGRAMS: ReadonlySet<string> = new Set(
  names(
    `echo true false : pwd dirs exit return break continue shift sleep cal whoami id groups uname arch nproc uptime free
     ps pgrep kill killall pkill lsof which whereis type fg bg tty locale getconf basename dirname seq expr factor tr
     yes clear tput umask ulimit times printenv sw_vers lscpu lsblk vmstat netstat unalias disown`,
  ),
);

/** With these words a mighty program only looks at things. */
const LOOKS: ReadonlyMap<string, RegExp> = new Map([
  ...each("node npm npx yarn pnpm bun", /^(?:--version|-v|--help)$/),
  ...each(
    `deno python python3 pip pip3 ruby gem perl php rustc cargo gcc g++ clang make cmake tsc java javac kubectl terraform
     bash zsh uv poetry`,
    /^--version$/,
  ),
  ...each("go", /^version$/),
  ...each("docker podman", /^(?:--version|version|ps|images|info|logs|top|port)\b/),
  ...each(
    "systemctl",
    /^(?:status|is-active|is-enabled|list-units)(?: (?:--no-pager|--user|-l|\w[\w@.-]*))*$/,
  ),
]);
export const onlyLooks = (program: string, args: readonly (string | null)[]): boolean =>
  LOOKS.get(program)?.test(args.map((arg) => arg ?? "?").join(" ")) ?? false;

interface Wrapper {
  readonly roles: Roles;
  /** How many words of its own stand before the command. */
  readonly own?: number;
  /** Settings of the environment may stand before the command. */
  readonly sets?: true;
  /** It takes settings away: always, or with one of these options. */
  readonly clears?: true | readonly string[];
}

/** Run the command that follows them. */
export const WRAPPERS: ReadonlyMap<string, Wrapper> = new Map<string, Wrapper>(
  Object.entries<Options & Omit<Wrapper, "roles">>({
    env: {
      sets: true,
      clears: optionNames("-iu --ignore-environment --unset"),
      flags: "-iv0 --ignore-environment --null --debug",
      texts: "-u --unset",
    },
    sudo: {
      sets: true,
      clears: true,
      flags: "-AbEHknSP --non-interactive --preserve-env --stdin",
      texts: "-gu --user --group",
    },
    doas: { clears: true, flags: "-n", texts: "-u" },
    "nohup builtin exec": {},
    command: { flags: "-p" },
    time: { flags: "-pv --portability --verbose" },
    nice: { flags: "-#", texts: "-n --adjustment" },
    ionice: { flags: "-t --ignore", texts: "-cn --class --classdata" },
    timeout: {
      own: 1,
      flags: "-v --foreground --preserve-status --verbose",
      texts: "-ks --kill-after --signal",
    },
    setsid: { flags: "-cfw --ctty --fork --wait" },
    stdbuf: { texts: "-ioe --input --output --error" },
    caffeinate: { flags: "-dimsu", texts: "-tw" },
  }).flatMap(([list, { own, sets, clears, ...options }]) =>
    each(list, {
      roles: rolesOf(options),
      ...(own && { own }),
      ...(sets && { sets }),
      ...(clears && { clears }),
    }),
  ),
);

export const XARGS = rolesOf({
  flags: "-0oprtx --null --no-run-if-empty --verbose --open-tty",
  texts: "-ILnPsdER --max-args --max-lines --max-procs --delimiter --max-chars",
  reads: "-a --arg-file",
});

export const SHELLS: ReadonlySet<string> = new Set(names("sh bash dash zsh ksh"));
export const SHELL_OPTIONS = rolesOf({ flags: "-celuix --login --norc --noprofile", texts: "-o" });

/** Speak with other computers, and may be given files and addresses. */
export const NETWORK_PROGRAMS: ReadonlyMap<string, Roles> = new Map<string, Roles>([
  [
    "curl",
    rolesOf({
      flags: `-0146aBfgGiIjJklLNOqsSvZ# --silent --show-error --location --fail --fail-with-body --include --head --verbose
        --insecure --compressed --get --globoff --remote-name --remote-header-name --no-buffer --no-progress-meter
        --progress-bar --http1.1 --http2 --http3 --ipv4 --ipv6 --create-dirs --parallel --anyauth --basic --retry-all-errors
        --retry-connrefused --remove-on-error`,
      texts: `-ACemrtuXyY --request --user-agent --referer --user --max-time --connect-timeout --retry --retry-delay
        --retry-max-time --limit-rate --range --max-redirs --data-raw --form-string --oauth2-bearer --ciphers --tls-max
        --max-filesize --interface`,
      sends:
        "-dFHbw --data --data-ascii --data-binary --data-urlencode --json --form --header --cookie --write-out",
      reads: "-T --upload-file --cacert",
      writes: "-oDc --output --dump-header --cookie-jar",
      into: "--output-dir",
    }),
  ],
  [
    "wget",
    rolesOf({
      flags: `-bcdFnNqSvV46 --quiet --verbose --no-verbose --continue --spider --server-response --no-check-certificate
        --no-clobber --timestamping --show-progress`,
      texts: `-tTUQlwARDI --tries --timeout --user-agent --header --post-data --method --body-data --wait --level --accept
        --reject --limit-rate --waitretry --read-timeout --connect-timeout`,
      writes: "-Ooa --output-document --output-file --append-output",
      into: "-P --directory-prefix",
    }),
  ],
  ["ping", rolesOf({ flags: "-46aAbDfnOqrRUv", texts: "-cIilmpsSTtwW" })],
  ["host", rolesOf({ flags: "-aCdlrTsvw46", texts: "-ctRWN" })],
  ["dig", rolesOf({ flags: "-46ru", texts: "-bcpqtx" })],
  ["nslookup", rolesOf({})],
]);
