// Has V8 compile a program that `scripts/compiled.mjs` loads: all that runs while the program gets ready, and nothing that
// runs only later.
import { createHash } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { pathToFileURL } from "node:url";

// The program shall not take the argument for its own.
const [file] = process.argv.splice(2);
const { program, scripts } = await import(pathToFileURL(file).href);
await program.loadRest?.();
for (const [file, script] of scripts) {
  const digest = createHash("sha256").update(readFileSync(file)).digest();
  writeFileSync(`${file}.compiled`, Buffer.concat([digest, script.createCachedData()]));
}
process.exit();
