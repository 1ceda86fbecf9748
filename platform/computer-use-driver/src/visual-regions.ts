import { execFile } from "node:child_process";

/** The largest table that the reader writes. */
const MAX_BYTES = 1 << 27;
const MIN_CONFIDENCE = 50;
const COLUMNS = { box: [6, 10], confidence: 10, text: 11 } as const;

/** The words in a picture, by the reader that the person may have installed. */
export async function wordsIn(png: Buffer) {
  const table = await new Promise<string>((resolve, reject) => {
    const reader = execFile(
      "tesseract",
      ["-", "-", "--psm", "11", "tsv"],
      { maxBuffer: MAX_BYTES },
      (error, output) =>
        error
          ? reject(new Error("Reading pictures needs tesseract, which is not installed."))
          : resolve(output),
    );
    reader.stdin?.on("error", () => {});
    reader.stdin?.end(png);
  });
  return table
    .split("\n")
    .slice(1)
    .map((line) => line.split("\t"))
    .filter((fields) => Number(fields[COLUMNS.confidence]) > MIN_CONFIDENCE && fields[COLUMNS.text]?.trim())
    .map((fields) => ({ text: fields[COLUMNS.text], box: fields.slice(...COLUMNS.box).map(Number) }));
}
