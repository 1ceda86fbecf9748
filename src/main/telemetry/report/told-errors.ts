import { getSystemErrorMap } from "node:util";
import { errorMarks } from "@mivo/shared/redaction/error-marks";
import { withoutMessage } from "@mivo/shared/report/stack";

// What may be told of an error that was written down: its words may quote a command, or what was said.

const SYSTEM_ERRORS = [...getSystemErrorMap().values()].filter(
  ([name]) => name !== "EOF" && name !== "UNKNOWN",
);

/** The system's own names of the errors that a text speaks of. */
export function errorNames(text: string): string {
  const written = text.toLowerCase();
  return SYSTEM_ERRORS.flatMap(([name, words]) =>
    written.includes(words) || text.includes(name) ? name : [],
  ).join(" ");
}

/** What an error is called, also by the system, and where it arose. */
export const toldError = (text: string): string =>
  [errorMarks(text), errorNames(text), withoutMessage(text, "")].filter(Boolean).join("\n");
