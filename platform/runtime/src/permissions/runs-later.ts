import { delimiter, dirname, isAbsolute } from "node:path";
import { isWithin } from "../folders/work-folders";
import { APP_FOLDERS } from "./app-folders";
import { realPath } from "./real-path";

/** What runs or is obeyed the next time somebody starts one of these, who is not asked then. */
const RUNS_LATER = {
  "AI apps": `.claude .claude.json .claude-plugin .mcp.json .codex .copilot .config/github-copilot .github/hooks
    .github/copilot .github/agents .github/skills .github/extensions .github/lsp.json .cursor .config/cursor .opencode opencode.json
    opencode.jsonc .config/opencode .antigravity .gemini .agent .agents .vibe .config/vibe .cache/copilot/pkg .cache/opencode`,
  shells: `.bashrc .bash_profile .bash_login .bash_logout .bash_aliases .profile .zshrc .zshenv .zprofile .zlogin .zlogout
    .kshrc .envrc .inputrc .config/fish .config/powershell .config/zsh microsoft.powershell_profile.ps1
    .tmux.conf .config/tmux .screenrc .config/starship.toml .config/direnv .local/share/direnv .config/mise .config/kitty
    .config/alacritty .config/wezterm .config/ghostty .local/share/bash-completion`,
  // Python looks into the second at every start.
  "programs by their names": ".local/bin .local/lib .cargo/bin .bun/bin .deno/bin .npm-global/bin",
  git: `.git/hooks .git/config .git/config.worktree .git/info/attributes .git/modules .git/worktrees .gitconfig
    .config/git .husky .githooks`,
  editors: `.vscode .config/code .config/vscodium .idea .zed .config/zed .vimrc .gvimrc .vim .exrc .nvimrc .nvim.lua
    .config/nvim .local/share/nvim .emacs .emacs.d .config/emacs .dir-locals.el .nanorc .config/helix`,
  "the person's session": `.ssh .xprofile .xinitrc .xsession .xsessionrc .pam_environment .config/autostart
    .config/environment.d .config/systemd .local/share/systemd .local/share/applications .local/share/dbus-1
    .config/plasma-workspace .config/openbox .config/i3 .config/sway .config/hypr .config/dconf .local/share/gnome-shell
    library/launchagents spool/cron`,
  "everyday programs": `.npmrc .yarnrc .yarnrc.yml .tool-versions rust-toolchain rust-toolchain.toml .curlrc .config/curlrc
    .wgetrc .digrc .netrc .pypirc .gdbinit .config/gdb .lldbinit .jq .config/pip`,
};

const names = Object.values(RUNS_LATER).flatMap((list) => list.split(/\s+/));
const IN_PATH = new RegExp(
  `(?:^|[\\\\/])(?:${names.map((name) => name.replaceAll(".", "\\.").replaceAll("/", "[\\\\/]")).join("|")})(?:[\\\\/]|$)`,
  "i",
);

/** Variables by which the person has put such settings elsewhere. */
const OWN_FOLDERS = [
  ...Object.values(APP_FOLDERS).flatMap(({ variable }) => variable ?? []),
  "OPENCODE_CONFIG_DIR",
  "ZDOTDIR",
];

/** Whole folders in which some of that lies. */
const AROUND = /(?:^|[\\/])(?:\.git|\.github|\.config|\.local(?:[\\/]share)?)$/i;

/** Tells of a real path whether such things lie there. `isWhole`: all that is below it is new. */
export function whatRunsLater(environment: Readonly<Record<string, string | undefined>>) {
  const real = (folders: readonly (string | undefined)[]) =>
    folders
      .filter((folder) => folder !== undefined && isAbsolute(folder))
      .map((folder = "") => realPath(folder));
  const programs = new Set(real(environment.PATH?.split(delimiter) ?? []));
  const settings = real(OWN_FOLDERS.map((name) => environment[name]));
  return (path: string, isWhole = false): boolean =>
    IN_PATH.test(path) ||
    (isWhole && AROUND.test(path)) ||
    programs.has(dirname(path)) ||
    settings.some((folder) => isWithin(folder, path));
}
