// Makes a fresh clone ready: npm packages, a Chromium, the build. Uses Node's own modules only, since
// nothing else is there yet when it runs.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = dirname(dirname(fileURLToPath(import.meta.url)));
const installedStamp = join(root, "node_modules/.mivo-installed");

/** Ends the command with one line that says what to do. */
export function stop(line) {
  console.error(line);
  process.exit(1);
}

function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: "inherit", ...options });
  return result.error === undefined && result.status === 0;
}

function checkNode() {
  const [major, minor] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    stop(`Mivo needs Node 20.19 or newer; this is ${process.versions.node}.`);
  }
}

function installPackages() {
  const wanted = createHash("sha256")
    .update(readFileSync(join(root, "package.json")))
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  if (existsSync(installedStamp) && readFileSync(installedStamp, "utf8") === wanted) return;
  console.log("Installing npm packages...");
  const npm = process.platform === "win32" ? "npm.cmd" : "npm";
  if (
    !run(npm, ["ci", "--no-audit", "--no-fund", "--loglevel=error"], { shell: process.platform === "win32" })
  ) {
    stop("The npm packages could not be installed. See npm's message above, then run the command again.");
  }
  mkdirSync(dirname(installedStamp), { recursive: true });
  writeFileSync(installedStamp, wanted);
}

const BROWSERS = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"];
const BROWSER_PLACES = {
  darwin: [
    "/Applications/Chromium.app/Contents/MacOS/Chromium",
    "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  ],
  win32: [
    "C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe",
    "C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe",
  ],
};

function findChromium() {
  const onPath = (process.env.PATH ?? "")
    .split(delimiter)
    .flatMap((folder) => BROWSERS.map((name) => join(folder, name)));
  return [...onPath, ...(BROWSER_PLACES[process.platform] ?? [])].find((file) => existsSync(file));
}

function ensureChromium() {
  const chosen = process.env.MIVO_CHROMIUM;
  if (chosen) {
    if (!existsSync(chosen)) stop(`MIVO_CHROMIUM names ${chosen}, which does not exist.`);
    return;
  }
  let found = findChromium();
  if (!found && existsSync("/etc/debian_version") && process.getuid?.() === 0) {
    console.log("Installing Chromium...");
    const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
    const quiet = { env, stdio: ["ignore", "ignore", "inherit"] };
    run("apt-get", ["update", "-qq"], quiet);
    run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", "chromium", "fonts-noto-core"], quiet);
    found = findChromium();
  }
  if (!found) {
    stop(
      existsSync("/etc/debian_version")
        ? "Mivo needs Chromium: run `sudo apt-get install chromium`, or name one in MIVO_CHROMIUM."
        : "Mivo needs Chromium: install it, or name one in MIVO_CHROMIUM.",
    );
  }
  process.env.MIVO_CHROMIUM = found;
}

/** Everything that `npm start` and `npm test` need before they begin. */
export async function setUp() {
  checkNode();
  installPackages();
  ensureChromium();
  const { buildChanged } = await import("./build.mjs");
  try {
    await buildChanged();
  } catch (error) {
    stop(`The build failed: ${error instanceof Error ? error.message : error}`);
  }
}
