import { randomBytes } from "node:crypto";
import { seal } from "@mivo/node/sealed";
import type { ConnectorServer } from "./agent";
import type { Beside, BesideStart } from "./beside";
import { ownVariables } from "./connector-variables";
import { UNSEAL_VARIABLES } from "./gate-programs";
import type { Gate } from "./gates";
import { placeFile } from "./place-file";

const KEY_BYTES = 32;
/** Becomes a server with the variables that are sealed for it. */
const WITH_VARIABLES = `own=$("$0" "$1" "$2") && shift 2 && eval "$own" && exec "$@"`;

/**
 * Copilot drops servers that are programs when they come over the protocol, and takes them at its start. Their keys are
 * no text for its arguments, which every user of the computer can read, nor for its environment, which the coworker's
 * commands have, too: so they are sealed in the one, and what opens them is in the other.
 */
export async function copilotServers({ connectors, gate, withheld }: BesideStart): Promise<Beside> {
  if (!gate) return {};
  const key = randomBytes(KEY_BYTES);
  const servers = connectors.flatMap(({ id, name, way }) =>
    way.type === "stdio" ? [{ id, name, server: sealedServer(way, key, gate, withheld) }] : [],
  );
  if (servers.length === 0) return {};
  const mcpServers = Object.fromEntries(servers.map(({ name, server }) => [name, server]));
  return {
    args: ["--additional-mcp-config", JSON.stringify({ mcpServers })],
    env: { CONNECTOR_KEY: key.toString("base64") },
    connectors: servers.map(({ id }) => id),
  };
}

function sealedServer(
  { command, args, env }: Extract<ConnectorServer["way"], { type: "stdio" }>,
  key: Buffer,
  gate: Gate,
  withheld: readonly string[],
) {
  const program = placeFile(gate.folder, "unseal-variables.mjs", UNSEAL_VARIABLES);
  const sealed = seal(key, JSON.stringify(env)).toString("base64");
  return {
    type: "local",
    command: "/bin/sh",
    args: ["-c", WITH_VARIABLES, process.execPath, program, sealed, command, ...args],
    tools: ["*"],
    env: ownVariables({}, withheld),
  };
}
