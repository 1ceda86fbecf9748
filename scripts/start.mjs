// `npm start`: sets up what is missing, builds what changed, starts Mivo with the programs that stand in
// for the outside. What follows `--` goes to the desktop host, or behind a second `--` to Mivo itself.
import { spawn } from "node:child_process";
import { join } from "node:path";
import { root, setUp } from "./setup.mjs";

await setUp();

const given = process.argv.slice(2);
const split = given.includes("--") ? given.indexOf("--") : given.length;
const host = spawn(
  process.execPath,
  [
    join(root, "dist/desktop-host/desktop-host.js"),
    ...given.slice(0, split),
    root,
    ...given.slice(split + 1),
  ],
  { stdio: "inherit" },
);
// Ctrl+C reaches the whole group: the host quits in order and this process ends with it.
for (const signal of ["SIGINT", "SIGTERM"])
  process.on(signal, () => signal === "SIGTERM" && host.kill(signal));
host.on("exit", (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
