import { homedir } from "node:os";
import { join, resolve } from "node:path";
import type { DaemonAddress, StartSecrets } from "../daemon/start-daemon";
import { writeDevRelay } from "../relay/configuration";
import { readInstallId } from "../runtime/own-files";
import { obstacleIn } from "../store/obstacle";
import { RUNTIME_VERSION } from "../version";

/** Makes this process the daemon, and says how it is reached; null when another process is that. */
export type BecomeDaemon = (secrets: StartSecrets) => Promise<DaemonAddress | null>;

export interface Terminal {
  readonly environment: Readonly<Record<string, string | undefined>>;
  /** All of standard input. */
  readInput(): string;
  /** The next line of standard input; empty at its end. */
  readLine(): Promise<string>;
  write(line: string): void;
  writeError(line: string): void;
  /** Only in a process that was started for that. */
  readonly becomeDaemon?: BecomeDaemon;
}

const USAGE = `Usage: mivo <command>

  daemon connect [--json]   join the daemon, or start it; with --json its owner's key is read from standard input
  daemon status [--json]
  daemon stop
  harness login <AI app>    sign in to an AI app
  harness status <AI app>   whether someone is signed in there
  relay status [--json]     whether this computer can be reached from elsewhere
  relay login [--json] [--confirm-replacement]
  relay logout
  secret set <reference>    store the value on standard input
  telemetry status
  --version`;

/** Runs one command and gives the exit code. */
export async function runCommandLine(args: readonly string[], terminal: Terminal): Promise<number> {
  const { MIVO_RUNTIME_DIR } = terminal.environment;
  const directory = resolve(MIVO_RUNTIME_DIR || join(homedir(), ".mivo", "runtime"));
  try {
    const code = await runCommand(directory, args, terminal);
    if (code !== null) return code;
    terminal.writeError(USAGE);
    return 2;
  } catch (error) {
    const obstacle = obstacleIn(error);
    if (obstacle) terminal.writeError(JSON.stringify(obstacle));
    terminal.writeError(error instanceof Error ? error.message : String(error));
    return 1;
  }
}

/** Loads only what the command needs: the application waits for several of them while it starts. */
async function runCommand(
  directory: string,
  args: readonly string[],
  terminal: Terminal,
): Promise<number | null> {
  const [command, ...rest] = args;
  switch (command) {
    case "--version":
      terminal.write(`mivo ${RUNTIME_VERSION}`);
      return 0;
    case "daemon":
      return (await import("./daemon-commands")).runDaemonCommand(directory, rest, terminal);
    case "harness":
      return (await import("./harness-commands")).runHarnessCommand(rest, terminal);
    case "relay":
      return (await import("./relay-commands")).runRelayCommand(directory, rest, terminal);
    case "telemetry":
      if (rest[0] !== "status") return null;
      terminal.write("telemetry: off");
      terminal.write(`install id: ${readInstallId(directory)}`);
      return 0;
    case "secret":
      if (rest[0] !== "set") return null;
      await (await import("./secret-commands")).setSecret(directory, rest[1], terminal);
      return 0;
    case "__await-orders":
      (await import("./coming-daemon")).awaitOrders(directory);
      return 0;
    case "__project-password":
      terminal.write(await (await import("./secret-commands")).setPassword(directory, terminal));
      return 0;
    case "__dev-relay":
      terminal.write(writeDevRelay(directory, terminal.readInput().trim()));
      return 0;
    default:
      if (!command?.startsWith("__store-")) return null;
      return (await import("./store-commands")).runStoreCommand(directory, args, terminal);
  }
}
