import { readFileSync } from "node:fs";
import { runCommandLine } from "./command-line";

process.exitCode = await runCommandLine(process.argv.slice(2), {
  environment: process.env,
  readInput: () => readFileSync(0, "utf8"),
  write: (line) => void process.stdout.write(`${line}\n`),
  writeError: (line) => void process.stderr.write(`${line}\n`),
});
