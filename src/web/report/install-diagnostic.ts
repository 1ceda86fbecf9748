import type { EngineId } from "@mivo/shared/records/product-fields";
import { onAppDataReset } from "../stores/lifecycle";

// What the last installations of the AI apps on this computer said, for problem reports.

const MAX_LENGTH = 4096;
/** Leaves room for the line about the probe. */
const MAX_LENGTH_BEFORE_PROBE = 4000;
const PROBE_LINE = /(?:^|\n)probe_timed_out=(true|false|unknown)$/;

const diagnostics = new Map<EngineId, string>();
onAppDataReset(clearInstallDiagnostics);

/** Keeps what an installation said; without a text, forgets it. */
export function setInstallDiagnostic(engine: EngineId, text?: string): void {
  if (text === undefined) diagnostics.delete(engine);
  else diagnostics.set(engine, text.slice(0, MAX_LENGTH));
}

/** Adds whether the look for the installed app ran out of time. Once it did, the diagnostic keeps saying so. */
export function noteProbeTimedOut(engine: EngineId, timedOut?: boolean): void {
  const text = diagnostics.get(engine) ?? "";
  const everTimedOut = PROBE_LINE.exec(text)?.[1] === "true" || timedOut;
  const rest = text.replace(PROBE_LINE, "").slice(0, MAX_LENGTH_BEFORE_PROBE);
  setInstallDiagnostic(engine, `${rest}\nprobe_timed_out=${everTimedOut ?? "unknown"}`);
}

export function clearInstallDiagnostics(): void {
  diagnostics.clear();
}

/** One entry per AI app, or undefined when there is nothing to say. */
export function installDiagnosticText(): string | undefined {
  if (diagnostics.size === 0) return undefined;
  return [...diagnostics]
    .map(([engine, text]) => `${engine}: ${text}`)
    .join("\n")
    .slice(0, MAX_LENGTH);
}
