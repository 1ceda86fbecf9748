import { randomUUID } from "node:crypto";
import { readFile, rename, rm } from "node:fs/promises";
import type { z } from "zod";
import { isMissingFileError } from "../process/errors";

// Files through which several processes on one computer tell each other something.

/** The text of a file, or null when there is none. */
export async function readTextOrNull(file: string): Promise<string | null> {
  try {
    return await readFile(file, "utf8");
  } catch (error) {
    if (isMissingFileError(error)) return null;
    throw error;
  }
}

/** What a JSON file says, or null when there is none. Fails when it says something else than expected. */
export async function readJsonOrNull<Shape extends z.ZodType>(
  file: string,
  shape: Shape,
): Promise<z.output<Shape> | null> {
  const text = await readTextOrNull(file);
  return text === null ? null : shape.parse(JSON.parse(text));
}

/**
 * Removes a file that still says what it said when it was judged. Of several processes that remove the same text,
 * one gets true. Should another one have replaced it in the last moment, its text is gone as well, and it finds
 * out when it looks for it.
 */
export async function removeIfUnchanged(file: string, judged: string): Promise<boolean> {
  if ((await readTextOrNull(file)) !== judged) return false;
  // Moving is what only one process can do.
  const taken = `${file}.${randomUUID()}.old`;
  try {
    await rename(file, taken);
  } catch (error) {
    if (isMissingFileError(error)) return false;
    throw error;
  }
  const text = await readFile(taken, "utf8");
  await rm(taken);
  return text === judged;
}
