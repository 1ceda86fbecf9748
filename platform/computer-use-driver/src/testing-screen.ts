import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { wait } from "./windows";

export interface TestScreen {
  /** Where programs on it keep their files. */
  readonly home: string;
  /** What leads a program to it and nowhere else. */
  readonly variables: Readonly<Record<string, string | undefined>>;
  stop(): Promise<void>;
}

/** A screen that nobody sees, with a window manager and all that programs need to tell what they hold. */
export async function startTestScreen(): Promise<TestScreen> {
  const home = await mkdtemp(join(tmpdir(), "mivo-screen-"));
  const bus = join(home, "bus");
  const address = `unix:path=${bus}`;
  const variables = { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: home, WAYLAND_DISPLAY: undefined };
  const programs: ChildProcess[] = [];
  const start = (command: string, args: readonly string[], env: NodeJS.ProcessEnv) => {
    const program = spawn(command, args, {
      env: { ...process.env, ...variables, HOME: home, ...env },
      stdio: ["ignore", "pipe", "ignore"],
    });
    programs.push(program);
    return program;
  };

  async function stop(): Promise<void> {
    for (const program of programs.reverse()) {
      if (program.exitCode !== null || program.signalCode !== null || program.pid === undefined) continue;
      const gone = once(program, "exit");
      program.kill("SIGKILL");
      await gone;
    }
    await rm(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
  }

  try {
    const server = start("Xvfb", ["-displayfd", "1", "-screen", "0", "1280x800x24", "-nolisten", "tcp"], {});
    // Fails where the program is missing.
    const [number] = await once(server, "spawn").then(() => once(server.stdout, "data"));
    const DISPLAY = `:${String(number).trim()}`;
    await once(start("dbus-daemon", ["--session", "--nofork", `--address=${address}`], { DISPLAY }), "spawn");
    while (!existsSync(bus)) await wait(20);
    await once(start("openbox", [], { DISPLAY }), "spawn");
    return { home, variables: { ...variables, DISPLAY }, stop };
  } catch (error) {
    await stop();
    throw error;
  }
}
