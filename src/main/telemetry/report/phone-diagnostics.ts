import { constants } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";
import { join } from "node:path";
import type { Attachment } from "@sentry/core";
import { isMissingFileError, reportMainError } from "../../process/errors";
import { PHONE_DIAGNOSTICS_FILES, PhoneCallDiagnosticsLineSchema } from "../../voice/phone-diagnostics";
import { readTail } from "./file-tail";

const READ_BYTES = 1_048_576;
const BUDGET_BYTES = 125_000;

/** Windows has neither flag. */
const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;

/** The newest lines of a file of phone-call diagnostics, with nothing but the fields that are known. */
export async function readPhoneCallDiagnostics(path: string): Promise<string> {
  let file: FileHandle | undefined;
  try {
    file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    if (!(await file.stat()).isFile()) return "";
    const { text, isCut } = await readTail(file, READ_BYTES);
    return newestLines(text.split("\n").slice(isCut ? 1 : 0));
  } catch (error) {
    if (!isMissingFileError(error))
      reportMainError(new Error("Phone call diagnostics could not be collected", { cause: error }), {
        site: "main.voice.phone-diagnostics-report",
      });
    return "";
  } finally {
    await file?.close();
  }
}

function newestLines(lines: readonly string[]): string {
  const taken: string[] = [];
  let bytes = 0;
  for (const line of lines.toReversed()) {
    const known = knownFields(line);
    if (known === undefined) continue;
    bytes += Buffer.byteLength(known);
    if (bytes > BUDGET_BYTES) break;
    taken.push(known);
  }
  return taken.reverse().join("");
}

function knownFields(line: string): string | undefined {
  try {
    return `${JSON.stringify(PhoneCallDiagnosticsLineSchema.parse(JSON.parse(line)))}\n`;
  } catch {
    // A line that was cut short, or none of ours.
    return undefined;
  }
}

export async function phoneCallAttachments(userData: string): Promise<readonly Attachment[]> {
  const read = async (filename: string): Promise<Attachment> => ({
    filename,
    data: await readPhoneCallDiagnostics(join(userData, filename)),
    contentType: "application/x-ndjson",
  });
  // The previous file first: a line that moves there meanwhile is told twice rather than not at all.
  const [current, previous] = PHONE_DIAGNOSTICS_FILES;
  const older = await read(previous);
  return [await read(current), older].filter(({ data }) => data !== "");
}
