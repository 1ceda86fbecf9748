import { spawn } from "node:child_process";
import { closeSync, mkdirSync, openSync } from "node:fs";
import { join } from "node:path";
import { untilAborted } from "@mivo/shared/values/until-aborted";
import { endWithApp } from "../process/end-with-app";
import type { ProcessRunner, ProcessRunResult, RunOptions } from "../process/runner";
import { type DesktopLocation, locatedRuntimeEnvironment } from "./environment";
import { locateMivo, type RuntimeLocator } from "./locate";
import { runtimeDirectory } from "./paths";

// The Runtime takes as long to load as this process does, so both load at the same time: its tool is started right after
// Chromium. The one process waits for the commands that prepare the daemon, and for the one that makes it the daemon.

/** Whoever asks has other limits, for a process that begins only then. */
const PATIENCE_MS = 10_000;

/** Whether a reset of the store keeps the settings that name the services of a run from the sources. */
export const storeMode = (packaged: boolean) => (packaged ? "packaged" : "preserve-services");

interface Outcome {
  readonly id: number;
  readonly code: number;
  readonly out: string;
}

type ToolOptions = Pick<RunOptions, "stdin" | "signal" | "onKey">;
/** Runs a command in the waiting process; nothing when it has to be run by itself, and then tells what is wrong. */
type WaitingTool = (args: readonly string[], options?: ToolOptions) => Promise<ProcessRunResult | undefined>;

/** Has a runner leave to the waiting process what that can do. */
export type HeadStart = (run: ProcessRunner) => ProcessRunner;

export function startRuntimeAhead(
  location: Omit<DesktopLocation, "home">,
  locator: RuntimeLocator & { readonly version: string },
): HeadStart {
  const tool = startWaitingTool(location, locator);
  if (!tool) return (run) => run;
  const nameOf = (args: readonly string[], { stdin = "" }: ToolOptions = {}) => [...args, stdin].join(" ");
  const given = new Map<string, ReturnType<WaitingTool>>();
  const give = (args: readonly string[], options?: ToolOptions) =>
    void given.set(nameOf(args, options), tool(args, options));
  // What every start wants to know is there by the time that it asks.
  give(["--version"]);
  give(["telemetry", "status"]);
  give(["__store-plan", storeMode(location.packaged)]);

  return (run) =>
    async (command, args, options = {}) => {
      const name = nameOf(args, options);
      const answer = given.get(name);
      // It may have changed by the next time.
      given.delete(name);
      const connects = args[0] === "daemon" && args[1] === "connect";
      return (await (connects ? tool(args, options) : answer)) ?? run(command, args, options);
    };
}

function startWaitingTool(
  location: Omit<DesktopLocation, "home">,
  locator: RuntimeLocator & { readonly version: string },
): WaitingTool | undefined {
  const cwd = runtimeDirectory(location);
  let child: ReturnType<typeof spawn>;
  try {
    mkdirSync(cwd, { recursive: true, mode: 0o700 });
    // What Node itself has to say of a crash then stands among the daemon's own lines.
    const log = openSync(join(cwd, "runtime.log"), "a", 0o600);
    child = spawn(locateMivo(locator), ["__await-orders"], {
      cwd,
      // The person's choice is not known yet.
      env: locatedRuntimeEnvironment({ ...location, runtimeTelemetryOff: () => true }, locator),
      detached: true,
      stdio: ["ignore", "ignore", log, "ipc"],
      windowsHide: true,
    });
    closeSync(log);
  } catch {
    return undefined;
  }

  const asked = new Map<number, (outcome?: Outcome) => void>();
  const end = () => {
    for (const settle of asked.values()) settle();
  };
  child.on("message", (outcome: Outcome) => asked.get(outcome.id)?.(outcome));
  child.once("disconnect", end);
  child.once("error", end);
  child.unref();
  // One that hangs does not hear that nobody is there any more.
  const hasLeft = endWithApp(() => child.kill("SIGKILL"));
  child.once("exit", hasLeft);

  return async (args, { stdin: input = "", signal, onKey } = {}) => {
    // The key to the account file comes on a pipe that only a process of its own has.
    if (onKey && child.connected) child.disconnect();
    if (!child.connected) return undefined;
    const id = asked.size;
    const answer = new Promise<Outcome | undefined>((resolve) => {
      asked.set(id, resolve);
      child.send({ id, args, input }, (failure) => failure && resolve(undefined));
    });
    const timeUp = AbortSignal.timeout(PATIENCE_MS);
    const outcome = await untilAborted(answer, signal ? AbortSignal.any([signal, timeUp]) : timeUp);
    if (outcome?.code === 0) {
      if (args[0] === "daemon") hasLeft();
      return { status: "exited", code: 0, stdout: outcome.out, stderr: "" };
    }
    // The process ends with that, and nobody gets a daemon that was given up.
    if (child.connected) child.disconnect();
    return undefined;
  };
}
