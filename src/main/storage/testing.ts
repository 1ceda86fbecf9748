import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { fileURLToPath } from "node:url";
import { rolldown } from "rolldown";

// Programs for tests, made of the real modules: what several processes do to one file shows only with several.

const sources = dirname(fileURLToPath(import.meta.url));

/** Writes a program into a folder. Its script may import from the modules of this folder. */
export async function buildProgram(folder: string, script: string): Promise<string> {
  const input = join(folder, "program.ts");
  await writeFile(input, script.replaceAll('from "./', `from "${sources}/`));
  const bundle = await rolldown({ input, platform: "node", logLevel: "warn" });
  const file = join(folder, "program.mjs");
  await bundle.write({ file, format: "esm", codeSplitting: false });
  await bundle.close();
  return file;
}

export interface RunningProgram {
  readonly child: ChildProcess;
  /** What it printed, once it has ended. */
  readonly output: Promise<string>;
}

export function startProgram(file: string, ...args: readonly string[]): RunningProgram {
  const child = spawn(process.execPath, [file, ...args], { stdio: ["ignore", "pipe", "inherit"] });
  const output = Promise.all([text(child.stdout), once(child, "close")]).then(([printed]) => printed);
  return { child, output };
}
