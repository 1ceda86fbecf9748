import { accessSync, constants } from "node:fs";
import { delimiter, isAbsolute, join } from "node:path";
import { StartError } from "./start-error";

const PROGRAMS = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "chrome"];

/** The program that `MIVO_CHROMIUM` names, or the first of the known ones on the path. */
export function findChromium(env: NodeJS.ProcessEnv): string {
  const chosen = env.MIVO_CHROMIUM;
  if (chosen) {
    const found = isAbsolute(chosen) ? isProgram(chosen) && chosen : onPath(chosen, env);
    if (found) return found;
    throw new StartError(`MIVO_CHROMIUM names no program: ${chosen}`);
  }
  for (const name of PROGRAMS) {
    const found = onPath(name, env);
    if (found) return found;
  }
  throw new StartError(
    "Mivo needs Chromium. Install it (on Debian: sudo apt install chromium) or name its program in MIVO_CHROMIUM.",
  );
}

function onPath(name: string, env: NodeJS.ProcessEnv): string | undefined {
  const file = process.platform === "win32" ? `${name}.exe` : name;
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, file)).find(isProgram);
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
