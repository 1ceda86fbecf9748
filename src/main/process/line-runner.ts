import { createProcessRunner, type ProcessRunResult, type Reply, type RunnerSettings } from "./runner";

/** Takes a whole line of standard output. A last line without a line break can't be answered any more. */
type LineListener = (line: string, reply?: Reply) => void;

export type LineRunner = (
  command: string,
  args: readonly string[],
  onLine: LineListener,
) => Promise<ProcessRunResult>;

const SETTINGS: RunnerSettings = { startSite: "main.process.line-spawn", ignoresLostReplies: true };

/** Runs programs that talk line by line. One reply can be given; it closes standard input. */
export function createLineRunner(env: NodeJS.ProcessEnv): LineRunner {
  const run = createProcessRunner(env, SETTINGS);
  return async (command, args, onLine) => {
    let rest = "";
    const result = await run(command, args, {
      onOutput(chunk, stream, reply) {
        if (stream !== "stdout") return;
        const lines = (rest + chunk).split("\n");
        rest = lines.pop() ?? "";
        for (const line of lines) onLine(withoutReturn(line), reply);
      },
    });
    if (rest !== "") onLine(withoutReturn(rest));
    return result;
  };
}

const withoutReturn = (line: string): string => (line.endsWith("\r") ? line.slice(0, -1) : line);
