import { delimiter, dirname } from "node:path";
import { npm } from "@mivo/node/npm";
import { appEnvironment, type Environment, findCommand } from "../harness/environment";

export interface Program {
  readonly command: string;
  readonly args: readonly string[];
}

/** With the Node.js that runs Mivo behind the person's own programs: scripts look for one. */
export const pathWithNode = (environment: Environment): string =>
  [appEnvironment(environment).PATH, dirname(process.execPath)].join(delimiter);

/** How a program is started here; null where it is missing. Most connectors need no more than Node.js, which Mivo has. */
export function startOf(
  { command, args }: Program,
  environment: Environment,
): (Program & { readonly env: Readonly<Record<string, string>> }) | null {
  const found = findCommand(command, environment);
  if (found !== null) return { command: found, args, env: {} };
  const env = { PATH: pathWithNode(environment) };
  if (command === "node") return { command: process.execPath, args, env };
  if (command !== "npx") return null;
  const [own, all] = npm(environment, args, command);
  return own === command ? null : { command: own, args: all, env };
}
