import { format } from "node:util";
import type { PrivateEndpointAddress } from "@mivo/shared/runtime/private-endpoint";
import { errorText } from "../runtime/log";
import { startDaemon } from "./start-daemon";

/** How the daemon is reached, and the key to it. */
export interface DaemonAddress {
  readonly url: string;
  readonly token: string;
}

/** What the command that starts the daemon tells it first, and nobody else may read. */
export interface StartSecrets {
  readonly ownerKey: string;
  readonly phoneCallHost?: PrivateEndpointAddress | undefined;
}

/** What the daemon's process tells the command that started it. */
export type StartMessage =
  | { readonly type: "started"; readonly address: DaemonAddress }
  /** Another process has the Runtime folder. */
  | { readonly type: "occupied" }
  | { readonly type: "failed"; readonly message: string; readonly code: string | null };

const [, , directory] = process.argv;
// The build loads this program without a folder, to have V8 compile it.
if (directory !== undefined) void run(directory);

async function run(directory: string): Promise<void> {
  const secrets = await new Promise<StartSecrets | undefined>((resolve) => {
    if (!process.send) resolve(undefined);
    process.once("message", (told) => resolve(told as StartSecrets));
  });
  // By itself this signal would open a debugger, through which a coworker could read the keys out of the memory.
  process.on("SIGUSR1", () => {});

  const exit = () => process.exit(0);
  try {
    const daemon = await startDaemon({ directory, ...secrets, onStopped: exit });
    if (daemon) {
      // One piece of work that fails must not take everybody else's with it.
      // Libraries tell the console of what they come across.
      console.error = (...words) => daemon.context.log("warn", format(...words));
      for (const event of ["unhandledRejection", "uncaughtException"] as const) {
        process.on(event, (reason: unknown) => {
          daemon.context.log("error", "Something failed unnoticed", { error: errorText(reason) });
        });
      }
      for (const signal of ["SIGTERM", "SIGINT"] as const) {
        process.once(signal, () => void daemon.stop().finally(exit));
      }
    }
    await tell(
      daemon ? { type: "started", address: { url: daemon.url, token: daemon.token } } : { type: "occupied" },
    );
    if (!daemon) exit();
    // From here on the daemon lives on its own.
    process.disconnect?.();
  } catch (error) {
    const { message, code = null } = error as Error & { code?: string };
    await tell({ type: "failed", message, code });
    process.exit(1);
  }
}

function tell(message: StartMessage): Promise<void> {
  return new Promise((resolve) => {
    if (process.send) process.send(message, () => resolve());
    else resolve();
  });
}
