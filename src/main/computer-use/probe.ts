import { reportMainError } from "../process/errors";
import type { ProcessRunner, ProcessRunResult } from "../process/runner";

const VERSION_LINE = /^cua-driver (\d+\.\d+\.\d+(?:[-+][a-zA-Z0-9.+-]+)?)\s*$/;

/** The version that a run of the driver with "--version" told, or null. */
export const cuaDriverVersion = (result: ProcessRunResult): string | null =>
  result.status === "exited" && result.code === 0 ? (VERSION_LINE.exec(result.stdout)?.[1] ?? null) : null;

/** Whether the program with which coworkers use the computer can be started; on macOS it is enough that it is there. */
export async function isCuaDriverReady(
  path: string,
  platform: NodeJS.Platform,
  run: ProcessRunner,
  timeoutMs: number,
): Promise<boolean> {
  if (platform === "darwin") return path.trim() !== "";
  const result = await run(path, ["--version"], { timeoutMs });
  if (result.status !== "exited")
    reportMainError(new Error("cua-driver readiness probe failed", { cause: result.message }), {
      site: "desktop.cua-readiness",
    });
  return cuaDriverVersion(result) !== null;
}
