/*
 * Passes the relay address to the tool's __dev-relay command and turns its one-word answer into
 * going on or ending. A failure is reported, printed with the path of the configuration file, and
 * followed by exit code 1.
 */
import { reportMainError } from "../process/errors";
import { runPatiently } from "../process/patient-run";
import type { ProcessRunner } from "../process/runner";
import { runtimeTomlPath } from "./paths";

export const DEV_RELAY_UNSUPPORTED =
  "it writes relay as a dotted key, an inline table, a subtable, a quoted header or an array of tables, or holds a multi-line string (a line of it could pass for a table); write a plain [relay] table and no multi-line string, or remove them";

interface DevRelayOptions {
  /**
   * Needed only to name the configuration file in the printed line; the tool does the writing.
   */
  readonly location: { readonly userData: string };
  /** Only a run from the sources names a relay for the Runtime. */
  readonly services: { readonly runtimeRelay?: string | undefined };
  readonly command: string;
  readonly run: ProcessRunner;
}

interface DevRelayExit {
  readonly report: (line: string) => void;
  readonly exit: (code: number) => void;
}

/** Writes the development relay into the Runtime's configuration. False when the process is about to end. */
export async function applyDevRelayOrExit(
  { location, services, command, run }: DevRelayOptions,
  { report, exit }: DevRelayExit,
): Promise<boolean> {
  // Without a relay the tool is not run at all.
  if (services.runtimeRelay === undefined) return true;
  const result = await runPatiently(run, command, ["__dev-relay"], { stdin: services.runtimeRelay });
  // Output counts only from a run that exited; after a timeout the answer stays undefined and the
  // general message is used.
  const answer = result.status === "exited" ? result.stdout.trim() : undefined;
  if (result.status === "exited" && result.code === 0 && answer === "ok") return true;

  const error = new Error(
    answer === "unsupported" ? DEV_RELAY_UNSUPPORTED : "Runtime relay configuration failed",
  );
  reportMainError(error, { site: "main.dev-relay.write" });
  report(`Mivo: could not set [relay] url in ${runtimeTomlPath(location)}: ${error}`);
  exit(1);
  // The exit function is passed in and may return, so the caller needs false to stop.
  return false;
}
