import { writeSync } from "node:fs";
import { PrivateEndpointAddressSchema } from "@mivo/shared/runtime/private-endpoint";
import { parseJson } from "@mivo/shared/values/json";
import { newToken } from "../runtime/access";
import { readVaultKey } from "../runtime/own-files";
import type { Terminal } from "./command-line";
import { connectDaemon, daemonUrl, findDaemon, stopDaemon } from "./daemon-process";

/** Where the application expects the key to its account file. */
const VAULT_PIPE = 3;

export async function runDaemonCommand(
  directory: string,
  [action, ...options]: readonly string[],
  terminal: Terminal,
): Promise<number | null> {
  const isJson = options.includes("--json");
  switch (action) {
    case "connect":
      await connect(directory, isJson, terminal);
      return 0;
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

async function connect(directory: string, isJson: boolean, terminal: Terminal): Promise<void> {
  // Who connects in a terminal only wants to know of the daemon, whoever owns it.
  const running = isJson ? null : await findDaemon(directory);
  if (running) return terminal.write(`The daemon answers at ${daemonUrl(running)}.`);
  // Secrets of the application, a line each; other programs can read the environment.
  const [key, host = ""] = isJson ? terminal.readInput().split("\n") : [];
  const ownerKey = key?.trim() || newToken();
  const phoneCallHost = PrivateEndpointAddressSchema.safeParse(parseJson(host)).data;
  const { url, token } = await connectDaemon(directory, { ownerKey, phoneCallHost }, () => {
    terminal.writeError(isJson ? JSON.stringify({ state: "starting" }) : "Starting the daemon...");
  });
  if (terminal.environment.MIVO_DESKTOP_VAULT_PIPE === "1") writeSync(VAULT_PIPE, readVaultKey(directory));
  terminal.write(isJson ? JSON.stringify({ url, token }) : `The daemon answers at ${url}.`);
}

async function showStatus(directory: string, isJson: boolean, terminal: Terminal): Promise<void> {
  const daemon = await findDaemon(directory);
  if (isJson) {
    const { pid, started_at, port } = daemon ?? {};
    terminal.write(JSON.stringify({ running: daemon !== null, pid, started_at, port }));
  } else {
    terminal.write(daemon ? `Running since ${daemon.started_at} (process ${daemon.pid}).` : "Not running.");
  }
}
