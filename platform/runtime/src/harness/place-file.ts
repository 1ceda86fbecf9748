import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@mivo/node/replace-file";

/**
 * Puts a file there that AI apps run or read, and leaves it alone where it is there already: others use it at any moment,
 * and half of a program that asks would let every call run.
 */
export function placeFile(folder: string, name: string, text: string, mode = 0o600): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const file = join(folder, name);
  if (!existsSync(file) || readFileSync(file, "utf8") !== text) replaceFileSync(file, text, { mode });
  return file;
}
