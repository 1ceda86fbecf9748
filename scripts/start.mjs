// `npm start`: sets up what is missing, builds what changed, starts Mivo with the programs that stand in
// for the outside. What follows `--` goes to the desktop host, or behind a second `--` to Mivo itself.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { delimiter, join } from "node:path";
import { createInterface } from "node:readline";
import { root, setUp } from "./setup.mjs";

await setUp();

const run = (script, args, options) =>
  spawn(process.execPath, [join(root, "dist", script), ...args], { stdio: "inherit", ...options });
const state = (name) => join(root, ".cache/start", name);

/** The address that a build for development has in its settings. */
const servicesPort = 4817;
const services = `http://127.0.0.1:${servicesPort}`;

// Every start brings the online services along. One of them answers for all; when it ends, the next takes over.
// They end with this process, and not by Ctrl+C: Mivo has a last word for them when it quits.
const served = ["--folder", state("services"), "--releases", join(root, "release")];
run("services/services.js", ["--port", servicesPort, ...served], {
  detached: true,
  windowsHide: true,
  stdio: ["ignore", "inherit", "inherit", "ipc"],
});

/** Scripted AI apps, for the ones that are not installed: a real app is found first. */
const scriptedApps = state("ai-apps/bin");
const runApps = (command, stdout) =>
  run("ai-apps/ai-apps.js", [command, scriptedApps], {
    env: { ...process.env, MIVO_AI_APPS_STATE: state("ai-apps") },
    stdio: ["ignore", stdout, "inherit"],
  });
runApps("commands", "ignore");
// Whoever deletes one of them can have Mivo install it again.
const installServer = runApps("install-server", "pipe");
process.on("exit", () => installServer.kill());
const [appSources] = await once(createInterface({ input: installServer.stdout }), "line");

const given = process.argv.slice(2);
const split = given.includes("--") ? given.indexOf("--") : given.length;
const host = run(
  "desktop-host/desktop-host.js",
  [
    ...given.slice(0, split),
    root,
    ...given.slice(split + 1),
    `--platform-url=${services}`,
    `--relay-url=${services}`,
  ],
  {
    env: {
      ...process.env,
      PATH: [process.env.PATH, scriptedApps].join(delimiter),
      MIVO_DEV_ENGINES: appSources,
    },
  },
);
// Ctrl+C reaches the whole group: the host quits in order and this process ends with it.
for (const signal of ["SIGINT", "SIGTERM"])
  process.on(signal, () => signal === "SIGTERM" && host.kill(signal));
host.on("exit", (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
