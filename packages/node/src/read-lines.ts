import { createInterface } from "node:readline";
import type { Readable } from "node:stream";

/**
 * Tells of each line of a stream. A stream that breaks off has only ended here: by itself, Node's reader would throw
 * the stream's error a second time, where nobody catches it.
 */
export function readLines(input: Readable, onLine: (line: string) => void): void {
  createInterface({ input })
    .on("line", onLine)
    .on("error", () => {});
}
