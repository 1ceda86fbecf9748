/*
 * Maps three internal commands to planning, resetting or transferring the store of a folder.
 * Success gives 0 and an unknown command 2, while bad arguments and failures are thrown.
 */
import { basename, join } from "node:path";
import { z } from "zod";
import { planStore, resetStore, storeRoot, transferStore } from "../store/prepare-store";
import type { Terminal } from "./command-line";

const ModeSchema = z.enum(["packaged", "preserve-services"]);
const ActionSchema = z.enum(["initialize", "confirm_reset", "confirm_recover", "resume"]);

/** The commands with which the application prepares the store before it opens its window. */
export function runStoreCommand(
  directory: string,
  [command, ...args]: readonly string[],
  terminal: Terminal,
): number {
  switch (command) {
    case "__store-plan":
      // Parsed only to reject an unknown mode before anything is printed; the plan itself does not
      // depend on it.
      ModeSchema.parse(args[0]);
      terminal.write(JSON.stringify({ root: storeRoot(directory), ...planStore(directory) }));
      return 0;
    case "__store-reset":
      resetStore(directory, args[0], ActionSchema.parse(args[1]), ModeSchema.parse(args[2]));
      return 0;
    case "__store-transfer": {
      const [sourceRoot = "", target, source] = args;
      // The source has the same folder name as the target: a root of "/old" and the directory
      // "/new/abc" give "/old/abc".
      transferStore(join(sourceRoot, basename(directory)), directory, { source, target });
      return 0;
    }
    default:
      terminal.writeError(`Unknown command: ${command}`);
      return 2;
  }
}
