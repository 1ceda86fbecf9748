import type { ProcessRunner, RunOptions } from "./runner";

const FIRST_TRY_MS = 10_000;
const SECOND_TRY_MS = 30_000;

/**
 * Runs a command that Mivo cannot start without and that does no harm when it runs twice. On a very busy computer
 * a program may need more than its time only to begin, so one that was too slow gets a second, longer try.
 */
export async function runPatiently(
  run: ProcessRunner,
  command: string,
  args: readonly string[],
  options?: Omit<RunOptions, "timeoutMs">,
): ReturnType<ProcessRunner> {
  const result = await run(command, args, { ...options, timeoutMs: FIRST_TRY_MS });
  return result.status === "failed" ? run(command, args, { ...options, timeoutMs: SECOND_TRY_MS }) : result;
}
