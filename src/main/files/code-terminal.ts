import { spawn } from "node:child_process";
import { once } from "node:events";
import { userInfo } from "node:os";
import { quoteForShell } from "@mivo/node/shell-quote";
import {
  type CodeTerminalResult,
  CodeTerminalResultSchema,
  isSafeCommandText,
} from "@mivo/shared/bridge/code-terminal";
import { folderRequests } from "@mivo/shared/bridge/requests/folders";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import { reportMainError } from "../process/errors";
import type { ProcessRunner } from "../process/runner";

/** Opens a terminal for a command, which the person runs. */
type CodeTerminal = (command: string) => Promise<CodeTerminalResult>;

export interface TerminalEnvironment {
  readonly platform: NodeJS.Platform;
  /** The SHELL of the environment. */
  readonly shell: string | undefined;
  /** The shell of the person's account, which only macOS is asked for. */
  readonly loginShell: string | null;
}

/** Starts a program that lives on by itself. */
type Launch = (command: string, args: readonly string[]) => Promise<void>;

const CODE_TERMINAL_SCRIPT = [
  "on run argv",
  'tell application "Terminal"',
  "activate",
  "do script (item 1 of argv)",
  "end tell",
  "end run",
].join("\n");

const SITE = "main.codeTerminal";
const ZSH = "/bin/zsh";
const POWERSHELL = ["powershell.exe", "-NoLogo", "-NoExit"] as const;

export function createCodeTerminal(
  run: ProcessRunner,
  { platform, shell, loginShell }: TerminalEnvironment = currentEnvironment(),
  launch: Launch = launchDetached,
): CodeTerminal {
  const openTerminal = async (command: string): Promise<CodeTerminalResult["status"]> => {
    switch (platform) {
      case "darwin": {
        // Only zsh can put a command on its next prompt.
        if (shell !== ZSH || loginShell !== ZSH) return "paste";
        const args = ["-e", CODE_TERMINAL_SCRIPT, "--", `print -rz -- ${quoteForShell(command)}`];
        const result = await run("/usr/bin/osascript", args, { timeoutMs: 30_000 });
        if (result.status === "exited" && result.code === 0) return "prefilled";
        throw new Error(`osascript ${result.status === "exited" ? `exited ${result.code}` : result.status}`);
      }
      case "win32": {
        const found = await run("where.exe", ["wt.exe"], { timeoutMs: 5000 });
        const hasTerminal = found.status === "exited" && found.code === 0;
        const [program, ...args] = POWERSHELL;
        if (hasTerminal) await launch("wt.exe", POWERSHELL);
        else await launch(program, args);
        return "paste";
      }
      default:
        return "unsupported";
    }
  };
  return async (command) => {
    if (!isSafeCommandText(command)) return { status: "failed" };
    try {
      return { status: await openTerminal(command) };
    } catch (error) {
      reportMainError(error, { site: SITE });
      return { status: "failed" };
    }
  };
}

const currentEnvironment = (): TerminalEnvironment => ({
  platform: process.platform,
  shell: process.env.SHELL,
  loginShell: process.platform === "darwin" ? userInfo().shell : null,
});

async function launchDetached(command: string, args: readonly string[]): Promise<void> {
  const child = spawn(command, args, { detached: true, stdio: "ignore", windowsHide: false });
  await once(child, "spawn");
  child.unref();
}

export function registerCodeTerminalIpc(channels: HostChannels, open: CodeTerminal): void {
  registerChannel(channels, folderRequests.openCodeTerminal, {
    handle: async ({ command }) => CodeTerminalResultSchema.strict().parse(await open(command)),
  });
}
