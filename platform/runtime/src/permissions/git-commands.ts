import { type Options, optionNames, type Roles, rolesOf } from "./options";

// What is known of git's commands. Others may be the person's own, with any effect.

/** What a command does to the files where it runs. */
type GitAct =
  /** Tells of commits, branches and the names of files. */
  | "looks"
  /** Shows what stands in files, or once stood there. */
  | "shows"
  /** Notes down what others have changed. */
  | "records"
  /** Speaks with another computer. */
  | "reaches"
  /** Changes files: those that it names, or any. */
  | "changes";

interface Description extends Options {
  readonly act: GitAct;
  /** With these it shows contents, or does so no more. */
  readonly shows?: string;
  readonly hides?: string;
  /** With these it changes no file. */
  readonly spares?: string;
  /** It reaches another computer, too. */
  readonly reachesOut?: true;
  /** Its words are names and texts, never files. */
  readonly onlyNames?: true;
}

export interface GitCommand extends Omit<Description, "shows" | "hides" | "spares"> {
  readonly roles: Roles;
  readonly shows: readonly string[];
  readonly hides: readonly string[];
  readonly spares: readonly string[];
}

const COMMITS = `--oneline --graph --all --decorate --no-decorate --merges --no-merges --reverse --first-parent --branches --tags
  --remotes --abbrev-commit --no-abbrev-commit --abbrev --follow --topo-order --date-order --author-date-order --pretty
  --format --date --color --no-color --left-right --cherry-pick --cherry-mark --show-signature --relative-date --source
  --regexp-ignore-case --extended-regexp --fixed-strings --all-match --no-notes --parents --children --boundary --full-history
  --simplify-by-decoration --name-only --name-status --stat --shortstat --numstat --dirstat --summary --compact-summary
  --no-patch --raw --find-renames --no-renames --relative --diff-filter --exit-code --quiet`;
const PATCHES = `--patch --unified --binary --word-diff --color-words --full-diff --function-context --minimal --patience
  --histogram --no-prefix --patch-with-stat --patch-with-raw --ignore-all-space --ignore-space-change --ignore-blank-lines
  --color-moved --cc --inter-hunk-context --diff-algorithm --remerge-diff --text`;
const COMMIT_TEXTS = `--max-count --skip --since --until --after --before --author --committer --grep --min-parents --max-parents`;
const HIDES =
  "-s --no-patch --stat --shortstat --numstat --name-only --name-status --summary --compact-summary --quiet --dirstat --raw";
const SHOWS = `-pucmUWabwL ${PATCHES}`;

const COMMANDS: Readonly<Record<string, Description>> = {
  status: {
    act: "looks",
    flags: `-sbuz --short --branch --porcelain --long --untracked-files --ignored --show-stash --ahead-behind --no-ahead-behind
      --column --no-column --renames --no-renames --ignore-submodules`,
  },
  log: {
    act: "looks",
    shows: SHOWS,
    flags: `-#iEFPstcmpuUWabwzgMCB ${COMMITS} ${PATCHES} --walk-reflogs`,
    texts: `-nSGL ${COMMIT_TEXTS}`,
  },
  "show whatchanged": {
    act: "shows",
    shows: SHOWS,
    hides: HIDES,
    flags: `-#iEFPstcmpuUWabwzMCB ${COMMITS} ${PATCHES}`,
    texts: `-nSG ${COMMIT_TEXTS}`,
  },
  diff: {
    act: "shows",
    shows: `${SHOWS} --check`,
    hides: HIDES,
    flags: `-spuUWabwzRMCBD# ${COMMITS} ${PATCHES} --cached --staged --merge-base --check`,
    texts: "-SGO",
  },
  shortlog: {
    act: "looks",
    flags: `-nsecw# --numbered --summary --email --group ${COMMITS}`,
    texts: COMMIT_TEXTS,
  },
  blame: {
    act: "shows",
    flags: "-cbltfsewnMC --root --show-email --porcelain --date --color-lines",
    texts: "-L",
  },
  "cat-file": { act: "shows", flags: "-pste" },
  "describe rev-list name-rev": {
    act: "looks",
    onlyNames: true,
    flags: `${COMMITS} --always --dirty --long --exact-match --contains --count --objects --tags --name-only`,
    texts: `-n --match --exclude --candidates ${COMMIT_TEXTS}`,
  },
  "rev-parse merge-base for-each-ref symbolic-ref count-objects check-ignore show-ref var": {
    act: "looks",
    onlyNames: true,
    flags: `-qvHsd --abbrev-ref --short --verify --show-toplevel --show-prefix --show-cdup --git-dir --git-common-dir
      --absolute-git-dir --is-inside-work-tree --is-inside-git-dir --is-bare-repository --symbolic-full-name --all --branches
      --tags --remotes --heads --is-ancestor --fork-point --octopus --format --sort --count --points-at --merged --no-merged
      --contains --quiet --verbose --human-readable --no-index --head`,
  },
  "ls-files ls-tree": {
    act: "looks",
    flags: `-cdmoistkuvzrtlf --cached --deleted --modified --others --ignored --stage --exclude-standard --full-name --name-only
      --name-status --error-unmatch --directory --abbrev --long --full-tree --format`,
    texts: "-x --exclude",
  },
  branch: {
    act: "looks",
    onlyNames: true,
    flags: `-avrlqdDmMcCfit --all --list --remotes --verbose --show-current --delete --move --copy --force --track --no-track
      --merged --no-merged --contains --no-contains --sort --format --color --no-color --column --unset-upstream
      --ignore-case --points-at --quiet`,
    texts: "-u --set-upstream-to",
  },
  tag: {
    act: "looks",
    onlyNames: true,
    flags:
      "-alnfdsi --annotate --list --force --delete --sort --format --merged --no-merged --contains --points-at --column",
    texts: "-m --message",
  },
  reflog: { act: "looks", onlyNames: true, flags: `-# ${COMMITS}`, texts: "-n" },
  stash: {
    act: "changes",
    onlyNames: true,
    shows: "-pu --patch",
    flags:
      "-kuaqp --keep-index --no-keep-index --include-untracked --all --quiet --index --patch --staged --stat --oneline",
    texts: "-m --message",
  },
  add: {
    act: "records",
    flags: "-Aunvf --all --update --dry-run --verbose --force --intent-to-add --no-all --renormalize --chmod",
  },
  commit: {
    act: "records",
    onlyNames: true,
    flags: `-aqnse --all --quiet --no-verify --signoff --allow-empty --allow-empty-message --amend --no-edit --edit
      --dry-run --short --branch --porcelain --no-gpg-sign --no-status --only --include --reset-author`,
    texts: "-mCc --message --author --date --fixup --squash --reuse-message --trailer",
    reads: "-F --file",
  },
  notes: { act: "records", onlyNames: true, texts: "-m --message" },
  init: {
    act: "changes",
    onlyNames: true,
    flags: "-q --quiet --bare --shared",
    texts: "-b --initial-branch",
  },
  push: {
    act: "reaches",
    onlyNames: true,
    flags: `-fqvundo46 --force --force-with-lease --force-if-includes --all --tags --follow-tags --mirror --delete --dry-run
      --porcelain --quiet --verbose --progress --no-verify --set-upstream --atomic --prune --thin --no-progress`,
    texts: "-o --push-option",
  },
  "fetch ls-remote": {
    act: "reaches",
    onlyNames: true,
    flags: `-afkpPqtvnhj46 --all --append --dry-run --force --keep --prune --prune-tags --tags --no-tags --quiet --verbose
      --progress --unshallow --heads --refs --symref --get-url --exit-code --update-shallow --recurse-submodules --multiple
      --no-recurse-submodules --branches`,
    texts: "--depth --deepen --shallow-since --jobs --sort",
  },
  pull: {
    act: "changes",
    reachesOut: true,
    onlyNames: true,
    flags: `-rqvnaftpk46 --rebase --no-rebase --ff --ff-only --no-ff --quiet --verbose --autostash --no-autostash --all --tags
      --prune --force --no-edit --commit --no-commit --squash --stat --no-stat --progress --unshallow --no-tags
      --recurse-submodules --no-verify --allow-unrelated-histories`,
    texts: "-sX --depth --strategy --strategy-option",
  },
  "checkout switch": {
    act: "changes",
    spares: "-b -B -c -C --create --force-create",
    flags: `-qftldm --quiet --force --track --no-track --guess --no-guess --detach --ours --theirs --merge --progress
      --no-progress --discard-changes --ignore-other-worktrees --recurse-submodules --overlay --no-overlay`,
    texts: "-bBcC --create --force-create --orphan --conflict",
  },
  restore: {
    act: "changes",
    spares: "-S --staged",
    flags: "-qSm --quiet --staged --ours --theirs --merge --overlay --no-overlay --progress",
    texts: "-s --source --conflict",
  },
  reset: {
    act: "changes",
    flags: "-qN --quiet --soft --mixed --hard --merge --keep --no-refresh --intent-to-add",
    spares: "--soft --mixed",
  },
  "merge cherry-pick revert": {
    act: "changes",
    onlyNames: true,
    flags: `-enxsqvSf --edit --no-edit --ff --ff-only --no-ff --commit --no-commit --squash --no-squash --stat --no-stat --abort
      --continue --quit --skip --quiet --verbose --signoff --allow-unrelated-histories --autostash --no-autostash --no-verify
      --allow-empty --progress --no-gpg-sign`,
    texts: "-mXs --message --mainline --strategy --strategy-option",
  },
  rebase: {
    act: "changes",
    onlyNames: true,
    flags: `-qvnf --abort --continue --quit --skip --quiet --verbose --autostash --no-autostash --no-verify --autosquash
      --no-autosquash --rebase-merges --update-refs --root --keep-base --stat --no-stat --signoff --no-gpg-sign`,
    texts: "-sX --onto --strategy --strategy-option",
  },
  grep: {
    act: "shows",
    flags: `-inlLcwvEFGPohHIaqpWz --cached --untracked --ignore-case --line-number --files-with-matches --count --word-regexp
      --extended-regexp --fixed-strings --perl-regexp --heading --break --color --no-color --show-function --name-only
      --all-match --and --or --not --only-matching --column --quiet --recurse-submodules`,
    texts: "-eABCm --max-depth --max-count --context --threads",
  },
  config: {
    act: "looks",
    onlyNames: true,
    flags:
      "-lz --get --get-all --get-regexp --list --global --local --system --show-origin --show-scope --name-only --null --type --bool --includes",
  },
  remote: { act: "looks", onlyNames: true, flags: "-v --verbose --push --all" },
  worktree: { act: "looks", onlyNames: true, flags: "-v --porcelain --verbose" },
  clean: { act: "changes", flags: "-dfnqxXi --force --dry-run --quiet --interactive", texts: "-e --exclude" },
  rm: {
    act: "changes",
    flags: "-rfnq --cached --force --dry-run --quiet --ignore-unmatch",
    spares: "--cached",
  },
  mv: { act: "changes", flags: "-fknv --force --dry-run --verbose" },
  clone: {
    act: "changes",
    onlyNames: true,
    reachesOut: true,
    flags: `-qvnls46 --quiet --verbose --progress --no-checkout --bare --mirror --local --no-local --no-hardlinks --shared
      --recurse-submodules --recursive --single-branch --no-single-branch --no-tags --shallow-submodules --sparse`,
    texts: "-boj --branch --depth --origin --jobs --filter --shallow-since",
  },
  "apply am": { act: "changes" },
  help: { act: "looks", onlyNames: true },
  version: { act: "looks", onlyNames: true },
};

export const GIT_COMMANDS: ReadonlyMap<string, GitCommand> = new Map(
  Object.entries(COMMANDS).flatMap(([list, { shows, hides, spares, ...command }]) =>
    list.split(" ").map((name) => [
      name,
      {
        ...command,
        roles: rolesOf(command),
        shows: optionNames(shows),
        hides: optionNames(hides),
        spares: optionNames(spares),
      },
    ]),
  ),
);
