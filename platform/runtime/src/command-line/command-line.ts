import { writeSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { writeDevRelay } from "../relay/configuration";
import { exhaustedResource } from "../store/exhausted-resource";
import { RUNTIME_VERSION } from "../version";
import { connectDaemon, daemonUrl, findDaemon, stopDaemon } from "./daemon-process";
import { readInstallId, readVaultKey } from "./own-files";
import { runRelayCommand } from "./relay-commands";
import { setPassword, setSecret } from "./secret-commands";
import { runStoreCommand } from "./store-commands";

export interface Terminal {
  readonly environment: Readonly<Record<string, string | undefined>>;
  /** All of standard input. */
  readInput(): string;
  /** The next line of standard input; empty at its end. */
  readLine(): Promise<string>;
  write(line: string): void;
  writeError(line: string): void;
}

const USAGE = `Usage: mivo <command>

  daemon connect [--json]   join the daemon, or start it
  daemon status [--json]
  daemon stop
  relay status [--json]     whether this computer can be reached from elsewhere
  relay login [--json] [--confirm-replacement]
  relay logout
  secret set <reference>    store the value on standard input
  telemetry status
  --version`;

/** Where the application expects the key to its account file. */
const VAULT_PIPE = 3;

/** Runs one command and gives the exit code. */
export async function runCommandLine(args: readonly string[], terminal: Terminal): Promise<number> {
  const { MIVO_RUNTIME_DIR } = terminal.environment;
  const directory = resolve(MIVO_RUNTIME_DIR || join(homedir(), ".mivo", "runtime"));
  const [command, action, ...rest] = args;
  const isJson = rest.includes("--json");
  try {
    switch (`${command} ${action ?? ""}`.trim()) {
      case "--version":
        terminal.write(`mivo ${RUNTIME_VERSION}`);
        return 0;
      case "daemon connect":
        return await connect(directory, isJson, terminal);
      case "daemon status":
        return await showStatus(directory, isJson, terminal);
      case "daemon stop":
        terminal.write((await stopDaemon(directory)) ? "The daemon has stopped." : "No daemon is running.");
        return 0;
      case "telemetry status":
        terminal.write("telemetry: off");
        terminal.write(`install id: ${readInstallId(directory)}`);
        return 0;
      case "secret set":
        setSecret(directory, rest[0], terminal.readInput());
        return 0;
      case "__project-password":
        setPassword(directory, terminal.readInput());
        terminal.write("ok");
        return 0;
      case "__dev-relay":
        terminal.write(writeDevRelay(directory, terminal.readInput().trim()));
        return 0;
    }
    const relayCode = command === "relay" ? await runRelayCommand(directory, args.slice(1), terminal) : null;
    if (relayCode !== null) return relayCode;
    if (command?.startsWith("__store-")) return runStoreCommand(directory, args, terminal);
    terminal.writeError(USAGE);
    return 2;
  } catch (error) {
    const lacking = exhaustedResource(error);
    if (lacking) terminal.writeError(JSON.stringify({ code: "out_of_resources", resource: lacking }));
    terminal.writeError(error instanceof Error ? error.message : String(error));
    return 1;
  }
}

async function connect(directory: string, isJson: boolean, terminal: Terminal): Promise<number> {
  const daemon = await connectDaemon(directory, () => {
    terminal.writeError(isJson ? JSON.stringify({ state: "starting" }) : "Starting the daemon...");
  });
  if (terminal.environment.MIVO_DESKTOP_VAULT_PIPE === "1") writeSync(VAULT_PIPE, readVaultKey(directory));
  const url = daemonUrl(daemon);
  terminal.write(isJson ? JSON.stringify({ url, token: daemon.token }) : `The daemon answers at ${url}.`);
  return 0;
}

async function showStatus(directory: string, isJson: boolean, terminal: Terminal): Promise<number> {
  const daemon = await findDaemon(directory);
  if (isJson) {
    const { pid, started_at, port } = daemon ?? {};
    terminal.write(JSON.stringify({ running: daemon !== null, pid, started_at, port }));
  } else {
    terminal.write(daemon ? `Running since ${daemon.started_at} (process ${daemon.pid}).` : "Not running.");
  }
  return 0;
}
