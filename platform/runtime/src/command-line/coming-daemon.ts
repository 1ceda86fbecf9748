import type { Daemon } from "../daemon/start-daemon";
import { runCommandLine } from "./command-line";

// A daemon's process is started by whoever wants the daemon, and takes commands of theirs alone. The one that connects
// makes it the daemon where none runs. So the application has it started long before it knows what to tell the daemon.

/** A command, with all of its standard input. */
export interface Order {
  readonly id: number;
  readonly args: readonly string[];
  readonly input: string;
}

export interface Outcome {
  readonly id: number;
  readonly code: number;
  readonly out: string;
  readonly error: string;
}

type DaemonProgram = typeof import("../daemon/main");

/** Takes commands until this process is the daemon, or nobody is there any more who could want one. */
export function awaitOrders(directory: string): void {
  // By itself this signal would open a debugger, through which a coworker could read the keys out of the memory.
  process.on("SIGUSR1", () => {});
  let program: Promise<DaemonProgram> | undefined;
  const load = () => {
    program ??= import(new URL("./daemon.js", import.meta.url).href) as Promise<DaemonProgram>;
    return program;
  };
  let running = 0;
  let daemon: Daemon | null = null;
  let livesOn = false;
  const end = async () => {
    await daemon?.stop();
    process.exit();
  };

  process.on("message", async ({ id, args, input }: Order) => {
    running += 1;
    const out: string[] = [];
    const errors: string[] = [];
    const code = await runCommandLine(args, {
      environment: process.env,
      readInput: () => input,
      readLine: async () => input,
      write: (line) => void out.push(line),
      writeError: (line) => void errors.push(line),
      async becomeDaemon(secrets) {
        daemon = await (await load()).becomeDaemon(directory, secrets);
        return daemon;
      },
    });
    livesOn = daemon !== null;
    const outcome: Outcome = { id, code, out: out.join("\n"), error: errors.join("\n") };
    process.send?.(outcome, (failure: Error | null) => {
      if (failure) void end();
      else if (livesOn) process.disconnect();
    });
    running -= 1;
    // The daemon takes long to load, and is wanted next.
    if (running === 0) void load();
  });
  process.once("disconnect", () => livesOn || end());
}
