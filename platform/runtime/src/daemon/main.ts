import { format } from "node:util";
import { errorText } from "../runtime/log";
import { type Daemon, type StartSecrets, startDaemon } from "./start-daemon";

/** Makes this process the daemon of a folder; null when another process is that. */
export async function becomeDaemon(directory: string, secrets: StartSecrets): Promise<Daemon | null> {
  const exit = () => process.exit(0);
  const daemon = await startDaemon({ directory, ...secrets, onStopped: exit });
  if (!daemon) return null;
  // Libraries tell the console of what they come across.
  console.error = (...words) => daemon.context.log("warn", format(...words));
  // One piece of work that fails must not take everybody else's with it.
  for (const event of ["unhandledRejection", "uncaughtException"] as const) {
    process.on(event, (reason: unknown) => {
      daemon.context.log("error", "Something failed unnoticed", { error: errorText(reason) });
    });
  }
  for (const signal of ["SIGTERM", "SIGINT"] as const) {
    process.once(signal, () => void daemon.stop().finally(exit));
  }
  // Every page asks for it first, and while a program is started no other answer goes out.
  setImmediate(() => daemon.context.lacksFence().catch(() => {}));
  return daemon;
}
