import { readFileSync } from "node:fs";

/** What an earlier run has saved; null where there was none. Fails on a file that cannot be read, rather than lose it. */
export function readSaved<Saved>(file: string): Saved | null {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    return null;
  }
}
