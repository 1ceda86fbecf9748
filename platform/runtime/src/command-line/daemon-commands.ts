/*
 * Carries out connect, status and stop for the daemon of one folder and turns the outcome into
 * terminal output and an exit code. Connecting reports a daemon that answers, makes this very
 * process the daemon, or has a separate process run the connect command again and reads the
 * address from its output. The secrets travel as plain lines of input, so the same text can be
 * handed on to that process.
 */
import { writeSync } from "node:fs";
import { PrivateEndpointAddressSchema } from "@mivo/shared/runtime/private-endpoint";
import { parseJson } from "@mivo/shared/values/json";
import type { DaemonAddress, StartSecrets } from "../daemon/start-daemon";
import { newToken } from "../runtime/access";
import { readVaultKey } from "../runtime/own-files";
import type { Terminal } from "./command-line";
import {
  daemonUrl,
  findDaemon,
  joinDaemon,
  orderDaemon,
  startOrJoinDaemon,
  stopDaemon,
} from "./daemon-process";

/** Where the application expects the key to its account file. */
const VAULT_PIPE = 3;

/**
 * Null means that no action matched, which is different from any exit code.
 */
export async function runDaemonCommand(
  directory: string,
  [action, ...options]: readonly string[],
  terminal: Terminal,
): Promise<number | null> {
  const isJson = options.includes("--json");
  switch (action) {
    case "connect":
      return connect(directory, isJson, terminal);
    case "status":
      await showStatus(directory, isJson, terminal);
      return 0;
    case "stop":
      terminal.write((await stopDaemon(directory)) ? "The daemon has stopped." : "No daemon is running.");
      return 0;
    default:
      return null;
  }
}

async function connect(directory: string, isJson: boolean, terminal: Terminal): Promise<number> {
  // Who connects in a terminal only wants to know of the daemon, whoever owns it.
  const running = isJson ? null : await findDaemon(directory);
  if (running) {
    terminal.write(`The daemon answers at ${daemonUrl(running)}.`);
    return 0;
  }
  const input = isJson ? terminal.readInput() : newToken();
  const secrets = readSecrets(input);
  // A process that can become the daemon does so here and goes no further; it prints the address
  // as JSON whether or not that was asked for, because the process that ordered it parses this
  // line.
  if (terminal.becomeDaemon) {
    const { url, token } = await startOrJoinDaemon(directory, secrets, terminal.becomeDaemon);
    terminal.write(JSON.stringify({ url, token }));
    return 0;
  }

  let address = await joinDaemon(directory, secrets.ownerKey);
  // Both strings, "none" and "another's", lead to the ordered process: its startOrJoinDaemon is
  // what stops another owner's daemon before starting one.
  if (typeof address === "string") {
    terminal.writeError(isJson ? JSON.stringify({ state: "starting" }) : "Starting the daemon...");
    const { code, out, error } = await orderDaemon(directory, ["daemon", "connect", "--json"], input);
    if (code !== 0) {
      terminal.writeError(error);
      return code;
    }
    address = JSON.parse(out) as DaemonAddress;
  }
  // The key is written before the address, so a reader who has seen the address can already
  // collect it. orderDaemon takes this variable out of the environment it passes on, so the
  // ordered process does not write to a pipe it was never given.
  if (terminal.environment.MIVO_DESKTOP_VAULT_PIPE === "1") writeSync(VAULT_PIPE, readVaultKey(directory));
  terminal.write(isJson ? JSON.stringify(address) : `The daemon answers at ${address.url}.`);
  return 0;
}

/** The application's, a line each; other programs can read the environment. */
function readSecrets(input: string): StartSecrets {
  // For "abc\n{...}" the owner key is "abc" and the second line is read as the host. A blank first
  // line gets a new token, a host that fits no schema becomes undefined, and further lines are
  // dropped.
  const [key, host = ""] = input.split("\n");
  return {
    ownerKey: key?.trim() || newToken(),
    phoneCallHost: PrivateEndpointAddressSchema.safeParse(parseJson(host)).data,
  };
}

async function showStatus(directory: string, isJson: boolean, terminal: Terminal): Promise<void> {
  const daemon = await findDaemon(directory);
  if (isJson) {
    // Without a daemon the three fields are undefined and JSON.stringify leaves them out, so the
    // line reads {"running":false}.
    const { pid, started_at, port } = daemon ?? {};
    terminal.write(JSON.stringify({ running: daemon !== null, pid, started_at, port }));
  } else {
    terminal.write(daemon ? `Running since ${daemon.started_at} (process ${daemon.pid}).` : "Not running.");
  }
}
