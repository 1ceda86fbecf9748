// `npm start`: sets up what is missing, builds what changed, starts Mivo with the programs that stand in
// for the outside. What follows `--` goes to the desktop host, or behind a second `--` to Mivo itself.
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { delimiter, join } from "node:path";
import { createInterface } from "node:readline";
import { root, setUp, stop } from "./setup.mjs";

const SERVICES_PORT = 4817;
const outside = join(root, ".cache/outside");

const script = (path) => join(root, "dist", path);

/** The online services, kept from one start to the next; what they tell (e-mail codes) is printed. */
async function startServices() {
  const origin = `http://127.0.0.1:${SERVICES_PORT}`;
  const running = await fetch(`${origin}/health`).then(
    (response) => response.ok,
    () => false,
  );
  if (running) return { origin, end: () => {} };
  const services = spawn(
    process.execPath,
    [script("services/services.js"), "--port", SERVICES_PORT, "--folder", join(outside, "services")],
    // A group of its own: Ctrl+C is for Mivo, which still needs the services while it quits.
    { stdio: ["ignore", "pipe", "inherit"], detached: true },
  );
  const lines = createInterface({ input: services.stdout });
  const started = await Promise.race([once(lines, "line"), once(services, "exit").then(() => null)]);
  if (!started) stop("Mivo's online services could not be started.");
  lines.on("line", (line) => console.log(line));
  return { origin, end: () => services.kill() };
}

/** Commands under the AI apps' names, for those that are not installed here. */
function scriptedApps() {
  const folder = join(outside, "ai-apps");
  const commands = join(folder, "bin");
  spawnSync(process.execPath, [script("ai-apps/ai-apps.js"), "commands", commands], {
    env: { ...process.env, MIVO_AI_APPS_STATE: folder },
    stdio: ["ignore", "ignore", "inherit"],
  });
  return commands;
}

await setUp();

const given = process.argv.slice(2);
const split = given.includes("--") ? given.indexOf("--") : given.length;
const services = await startServices();
const host = spawn(
  process.execPath,
  [
    script("desktop-host/desktop-host.js"),
    ...given.slice(0, split),
    root,
    `--platform-url=${services.origin}`,
    `--relay-url=${services.origin}`,
    ...given.slice(split + 1),
  ],
  {
    stdio: "inherit",
    // Installed apps come first.
    env: { ...process.env, PATH: [process.env.PATH, scriptedApps()].join(delimiter) },
  },
);
// Ctrl+C reaches the whole group: the host quits in order and this process ends with it.
for (const signal of ["SIGINT", "SIGTERM"])
  process.on(signal, () => signal === "SIGTERM" && host.kill(signal));
host.on("exit", (code, signal) => {
  services.end();
  process.exit(code ?? (signal ? 1 : 0));
});
