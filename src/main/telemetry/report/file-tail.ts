import { type FileHandle, open } from "node:fs/promises";

/** Keeps the end of a text that is too long in UTF-8 bytes, from the start of a line. */
export function tailBytes(text: string, budget: number): string {
  const bytes = Buffer.from(text);
  if (bytes.length <= budget) return text;
  const tail = bytes.subarray(-budget).toString();
  return tail.slice(tail.indexOf("\n") + 1);
}

/** The last bytes of an open file, and whether there is more before them. */
export async function readTail(file: FileHandle, limit: number): Promise<{ text: string; isCut: boolean }> {
  const { size } = await file.stat();
  const start = Math.max(0, size - limit);
  let text = "";
  // Decoding megabytes at one go would hold up the main process.
  for await (const piece of file.createReadStream({ start, encoding: "utf8", autoClose: false }))
    text += piece;
  return { text, isCut: start > 0 };
}

const LOG_TAIL_BYTES = 4_000_000;

export async function readLogTail(path: string): Promise<string> {
  const file = await open(path);
  try {
    return (await readTail(file, LOG_TAIL_BYTES)).text;
  } finally {
    await file.close();
  }
}
