/*
 * Runs the command line with this process's arguments, environment and standard streams, and makes
 * the number it returns the exit code.
 */
import { readFileSync } from "node:fs";
import { createInterface } from "node:readline";
import { runCommandLine } from "./command-line";

// Setting the exit code instead of calling process.exit lets pending output still be written.
process.exitCode = await runCommandLine(process.argv.slice(2), {
  environment: process.env,
  readInput: () => readFileSync(0, "utf8"),
  async readLine() {
    const lines = createInterface({ input: process.stdin });
    try {
      // Only the first line counts; input that ends without one gives an empty string.
      for await (const line of lines) return line;
      return "";
    } finally {
      // An open input would keep the process alive.
      process.stdin.destroy();
    }
  },
  write: (line) => void process.stdout.write(`${line}\n`),
  writeError: (line) => void process.stderr.write(`${line}\n`),
});
