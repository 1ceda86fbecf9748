import { existsSync } from "node:fs";
import { join } from "node:path";
import { writeLogLine } from "../process/log";

/** Where the programs lie that come with the application. */
export interface RuntimeLocator {
  readonly platform: NodeJS.Platform;
  readonly packaged: boolean;
  readonly resourcesPath: string;
  readonly appPath: string;
  readonly exists?: (path: string) => boolean;
}

/** Where the companions of those programs lie. */
export const resourceFolder = ({ packaged, resourcesPath, appPath }: RuntimeLocator): string =>
  packaged ? resourcesPath : join(appPath, "vendor");

interface MivoChoice {
  readonly command: string;
  readonly origin: "bundled" | "vendored";
}

/** The program in a package, or where the build puts it for a run from the sources. */
function toolPath(locator: RuntimeLocator, name: string): string {
  const file = locator.platform === "win32" ? `${name}.exe` : name;
  return locator.packaged
    ? join(locator.resourcesPath, "bin", file)
    : join(locator.appPath, "vendor", name, file);
}

/** Finds the Runtime's command-line tool. */
export function chooseMivo(locator: RuntimeLocator): MivoChoice {
  const { packaged, exists = existsSync } = locator;
  const command = toolPath(locator, "mivo");
  if (packaged) return { command, origin: "bundled" };
  if (!exists(command))
    throw new Error(`Missing vendored mivo at ${command}: run "node scripts/build.mjs" to put it there.`);
  return { command, origin: "vendored" };
}

export const locateMivo = (locator: RuntimeLocator): string => chooseMivo(locator).command;

export const mivoChoiceLine = ({ command, origin }: MivoChoice): string =>
  `mivo: running ${command} (${origin})`;

/** Finds the tool and says in the log which one it is. */
export function runningMivo(locator: RuntimeLocator, log: (line: string) => void = writeLogLine): string {
  const choice = chooseMivo(locator);
  log(mivoChoiceLine(choice));
  return choice.command;
}

/** The program with which coworkers use the computer, where there is one. */
export function locateCuaDriver(locator: RuntimeLocator): string | undefined {
  const path = toolPath(locator, "cua-driver");
  return (locator.exists ?? existsSync)(path) ? path : undefined;
}
