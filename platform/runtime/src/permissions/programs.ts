import type { Act } from "./effects";

// What is known of programs. Whatever is missing here may do anything.

const names = (list: string): readonly string[] => list.split(/\s+/).filter(Boolean);

export interface FileProgram {
  /** What happens to the paths among its arguments. */
  readonly act: Act;
  /** Also to all that lies below them: always, or with one of these options. */
  readonly deep?: true | RegExp;
  /** The first argument is no path but a pattern, unless one of these options gives it. */
  readonly pattern?: RegExp;
  /** What happens to the last path instead. */
  readonly last?: Act;
  /** With one of these options it may change them. */
  readonly edits?: RegExp;
  /** Without a path it takes the folder it runs in. */
  readonly takesFolder?: true;
}

const each = (list: string, program: FileProgram) => names(list).map((name) => [name, program] as const);

const PATTERN_GIVEN = /^(?:-[a-z]*[ef]|--regexp|--file|--files|--expression|--from-file)/i;
const RECURSIVE = /^(?:-[a-z]*r[a-z]*|-d|--(?:dereference-)?recursive|--directories=.*)$/i;

export const FILE_PROGRAMS: ReadonlyMap<string, FileProgram> = new Map<string, FileProgram>([
  ...each(
    `cat head tail less more bat nl wc cut paste join comm cmp tac rev strings od hexdump file stat
     md5sum sha1sum sha256sum sha512sum cksum base64 readlink realpath column fold expand fmt date bc`,
    { act: "read" },
  ),
  ...each("sort", { act: "read", edits: /^(?:-[a-zA-Z]*o|--output)/ }),
  ...each("uniq xxd", { act: "read", last: "edit" }),
  ...each("diff", { act: "read", deep: RECURSIVE }),
  ...each("ls dir", { act: "read", deep: RECURSIVE, takesFolder: true }),
  ...each("tree du", { act: "read", edits: /^-o/, takesFolder: true }),
  ...each("grep egrep fgrep zgrep", {
    act: "read",
    deep: RECURSIVE,
    pattern: PATTERN_GIVEN,
    takesFolder: true,
  }),
  ...each("rg ag ack", { act: "read", deep: true, pattern: PATTERN_GIVEN, takesFolder: true }),
  ...each("jq", { act: "read", pattern: PATTERN_GIVEN }),
  ...each("touch mkdir tee truncate", { act: "edit" }),
  ...each("chmod chown chgrp", { act: "edit", deep: RECURSIVE, pattern: /^--reference/ }),
  ...each("rm shred unlink rmdir", { act: "delete", deep: true }),
  ...each("mv", { act: "move", deep: true, last: "edit" }),
  ...each("cp install", { act: "read", deep: /^(?:-[a-z]*[ra]|--recursive|--archive)/i, last: "edit" }),
]);

/** Look at the computer or at their own words, and change nothing outside the shell. */
export const HARMLESS_PROGRAMS: ReadonlySet<string> = new Set(
  names(
    `echo printf true false : pwd popd dirs exit return break continue shift wait sleep cal whoami id
     groups uname hostname arch nproc uptime free df ps which whereis type jobs tty locale getconf basename dirname
     seq expr factor tr yes clear tput export unset set shopt local declare typeset readonly read let umask ulimit
     test [ times printenv sw_vers`,
  ),
);

/** Run the command that follows them. */
export const WRAPPERS: ReadonlySet<string> = new Set(
  names(
    "env sudo doas nohup time nice ionice timeout command builtin exec setsid stdbuf xargs caffeinate watch",
  ),
);

export const SHELLS: ReadonlySet<string> = new Set(names("sh bash dash zsh ksh"));

/** Speak with other computers, and may be given files and addresses. */
export const NETWORK_PROGRAMS: ReadonlySet<string> = new Set(names("curl wget ping host dig nslookup"));

/** What git's own commands do. Others may be the person's, with any effect. */
export const GIT_COMMANDS: ReadonlyMap<string, "looks" | "records" | "reaches" | "changes"> = new Map([
  ...names(
    `status log diff show blame shortlog describe rev-parse rev-list ls-files ls-tree cat-file branch tag remote reflog
     grep version help config merge-base name-rev for-each-ref symbolic-ref check-ignore count-objects`,
  ).map((name) => [name, "looks"] as const),
  ...names("add commit init notes").map((name) => [name, "records"] as const),
  ...names("push fetch ls-remote").map((name) => [name, "reaches"] as const),
  ...names(
    "checkout switch restore reset merge rebase stash clean rm mv cherry-pick revert apply am pull clone",
  ).map((name) => [name, "changes"] as const),
]);

/** Variables by which a harmless program comes to run another one. */
export const STEERING_VARIABLES =
  /^(?:PATH|HOME|CDPATH|IFS|ENV|BASH_ENV|SHELLOPTS|PROMPT_COMMAND|PAGER|EDITOR|VISUAL|LESS\w*|LD_\w+|DYLD_\w+|GIT_\w+|SSH_\w+|NODE_\w+|PYTHON\w+|PERL\w+|RUBY\w+)$/;
