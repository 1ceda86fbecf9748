import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Beside, BesideStart } from "./beside";
import { ownVariables } from "./connector-variables";

/** Copilot drops servers that are programs when they come over the protocol, and takes them from a file. */
export async function copilotServers({ connectors, gate, withheld }: BesideStart): Promise<Beside> {
  const env: Record<string, string> = {};
  /** Keys are no text for a file: it names variables instead, which only the app has. */
  const variableFor = (value: string) => {
    const name = `CONNECTOR_VALUE_${Object.keys(env).length + 1}`;
    env[name] = value;
    return `\${${name}}`;
  };
  const servers = connectors.flatMap(({ id, name, way }) => {
    if (way.type !== "stdio") return [];
    const own = Object.entries(way.env).map(([key, value]) => [key, variableFor(value)]);
    return [{ id, name, way, own: Object.fromEntries(own) }];
  });
  if (servers.length === 0 || !gate) return {};
  // Where no coworker can write: another one's scripts would have it start programs of theirs.
  await mkdir(gate.folder, { recursive: true, mode: 0o700 });
  const folder = await mkdtemp(join(gate.folder, "servers-"));
  const file = join(folder, "servers.json");
  const notTheirs = [...withheld, ...Object.keys(env)];
  const mcpServers = Object.fromEntries(
    servers.map(({ name, way: { command, args }, own }) => [
      name,
      { type: "local", command, args, tools: ["*"], env: ownVariables(own, notTheirs) },
    ]),
  );
  await writeFile(file, JSON.stringify({ mcpServers }), { mode: 0o600 });
  return {
    args: ["--additional-mcp-config", `@${file}`],
    env,
    connectors: servers.map(({ id }) => id),
    end: () => void rm(folder, { recursive: true, force: true }),
  };
}
