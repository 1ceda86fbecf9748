// node scripts/try-package.mjs: packs Mivo, installs it, starts it as somebody has it who never had it or Node.js, updates it
// to the next version and removes it. For root on a Debian that may be changed, such as CI's; elsewhere it does nothing.
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { generateKeyPairSync } from "node:crypto";
import { once } from "node:events";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { signPackage } from "../resources/linux/signature.mjs";
import { buildForOthers, pack, publish } from "./package.mjs";
import { root } from "./setup.mjs";

const attempt = (command, ...args) => {
  try {
    return execFileSync(command, args, { encoding: "utf8", stdio: ["ignore", "pipe", "ignore"] });
  } catch {
    return null;
  }
};
const skip = (why) => {
  console.log(`Mivo is not tried as a package: ${why}.`);
  process.exit();
};
if (process.getuid?.() !== 0 || !existsSync("/etc/debian_version") || process.arch !== "x64")
  skip("only root on Debian can do that");
if (attempt("runuser", "-u", "nobody", "--", "unshare", "--user", "--map-root-user", "true") === null)
  skip("here no ordinary person can start Chromium, which makes itself a sandbox");

// These packages live for a minute.
process.env.DPKG_DEB_COMPRESSOR_TYPE = "gzip";
process.env.DPKG_DEB_COMPRESSOR_LEVEL = "1";

const LIMIT_MS = 20 * 60_000;
const PERSON = "mivo-trial";
const began = Date.now();
const tell = (what) => console.log(`${((Date.now() - began) / 1000).toFixed(0)} s: ${what}`);
const run = (command, ...args) =>
  execFileSync(command, args, {
    encoding: "utf8",
    env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
    stdio: ["ignore", "pipe", "inherit"],
  });

const apt = (...args) => run("apt-get", "-y", "-qq", "-o", "DPkg::Lock::Timeout=600", ...args);
const installedPackages = () =>
  [...run("dpkg", "--get-selections").matchAll(/^(\S+)\s+install$/gm)].map(([, name]) => name);
const before = new Set(installedPackages());

const folder = mkdtempSync(join(tmpdir(), "mivo-trial-"));
const inFolder = (name) => join(folder, name);
const home = inFolder("home");
const updates = inFolder("updates");
const programs = inFolder("programs");
chmodSync(folder, 0o755);

const limit = setTimeout(() => {
  console.error("Mivo was not tried in time.");
  cleanUp();
  process.exit(1);
}, LIMIT_MS);
let services;
try {
  await tryPackage();
} finally {
  clearTimeout(limit);
  cleanUp();
}
process.exit();

async function tryPackage() {
  const port = await freePort();
  const settings = readFileSync(join(root, "resources/settings.mjs"), "utf8");
  writeFileSync(inFolder("settings.mjs"), settings.replaceAll("127.0.0.1:4817", `127.0.0.1:${port}`));
  const built = await buildForOthers("1.0.0", inFolder("settings.mjs"));
  const { file } = pack(built, "1.0.0", updates);
  tell("packed");

  const { name } = built.release;
  attempt("apt-get", "update", "-qq");
  apt("install", "--no-install-recommends", file);
  tell("installed");

  pack(built, "1.0.1", updates);
  const update = readFileSync(file);
  publish(file, signPackage(update, generateKeyPairSync("ed25519").privateKey), "1.0.1");
  services = spawn(
    process.execPath,
    [join(built.folder, "dist/services/services.js"), "--port", port, "--releases", updates],
    { stdio: "inherit" },
  );
  const asPerson = createPerson();
  const library = `/usr/lib/${name}`;
  const host = [`${library}/bin/node`, `${library}/dist/desktop-host/desktop-host.js`];
  const options = ["--packaged", `/usr/bin/${name}`, "--headless", "--devtools-port", "0"];
  const mivo = spawn("runuser", [...asPerson, ...host, ...options, library], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Comes when the last process has ended that began with this one, the updated Mivo included.
  const ended = once(mivo, "close");
  const lines = createInterface({ input: mivo.stdout })[Symbol.asyncIterator]();

  const first = await openPage(lines);
  await first.getByRole("button", { name: "Continue in browser" }).click({ trial: true });
  tell("the first page answers");

  await first.evaluate(() => globalThis.mivo.installUpdate("check"));
  const pressUpdate = () => first.getByRole("button", { name: "Update", exact: true }).click();
  await pressUpdate();
  await installAsRoot();
  await first.getByText("isn’t an update from the people who make Mivo").waitFor();
  tell("refused what somebody else has signed");

  publish(file, update, "1.0.1");
  await pressUpdate();
  await installAsRoot();
  const next = await openPage(lines);
  await next.getByRole("button", { name: "Continue in browser" }).click({ trial: true });
  const version = await next.evaluate(() => globalThis.mivo.appVersion());
  if (version !== "1.0.1") throw new Error(`After the update Mivo is ${version}`);
  tell("updated and started again");

  run("runuser", ...asPerson, `/usr/bin/${name}`, "--mivo-quit");
  await ended;
  tell("quit by another start");

  apt("remove", name);
  if (existsSync(library)) throw new Error(`${library} was left behind`);
  if (!existsSync(join(home, ".config/Mivo/runtime"))) throw new Error("What the person did has gone");
  tell("removed, and what the person did is there");
}

function freePort() {
  return new Promise((resolve) => {
    const server = createServer().listen(0, "127.0.0.1", () => {
      const { port } = server.address();
      server.close(() => resolve(port));
    });
  });
}

/** Gives what runs a command as somebody new, who has all programs of this computer but Node.js, and Chromium as Ubuntu has it. */
function createPerson() {
  mkdirSync(programs);
  for (const program of readdirSync("/usr/bin"))
    if (!/^(?:node|nodejs|npm|npx|pkexec|chromium)$/.test(program))
      symlinkSync(join("/usr/bin", program), join(programs, program));
  // As a snap it may not use hidden folders of the person's.
  const profiles = `${home}/snap/chromium/common`;
  const snap = `#!/bin/sh\n# /snap/bin/chromium\ncase "$*" in *=${profiles}/*) exec /usr/bin/chromium "$@" ;; esac\nexit 1\n`;
  writeFileSync(join(programs, "chromium"), snap, { mode: 0o755 });
  // Asks this process to do what the person's password would allow.
  run("mkfifo", "--mode=666", inFolder("asked"), inFolder("answer"));
  const pkexec = `#!/bin/sh\nprintf '%s\\n' "$@" > ${inFolder("asked")}\nexit "$(cat ${inFolder("answer")})"\n`;
  writeFileSync(join(programs, "pkexec"), pkexec);
  chmodSync(join(programs, "pkexec"), 0o4755);
  // Left behind by a run that was killed.
  attempt("userdel", PERSON);
  run("useradd", "--create-home", "--home-dir", home, PERSON);
  return ["-u", PERSON, "--", "env", "-i", `HOME=${home}`, `PATH=${programs}`, "LANG=C.UTF-8"];
}

async function installAsRoot() {
  const asked = spawn("cat", [inFolder("asked")], { stdio: ["ignore", "pipe", "inherit"] });
  const [, program, ...args] = (await asked.stdout.setEncoding("utf8").toArray()).join("").trim().split("\n");
  const { status } = spawnSync(program, args, { stdio: ["ignore", "ignore", "inherit"] });
  run("sh", "-c", `echo ${status} > ${inFolder("answer")}`);
}

/** The page of the Mivo that says next where it can be looked at. */
async function openPage(lines) {
  for (;;) {
    const { value: line, done } = await lines.next();
    if (done) throw new Error("Mivo ended while it was starting");
    const [, address] = /^Look at Mivo at (http:\S+)\.$/.exec(line) ?? [];
    if (!address) continue;
    const { chromium } = await import("playwright-core");
    const browser = await chromium.connectOverCDP(address);
    const [page] = browser.contexts().flatMap((context) => context.pages());
    page.setDefaultTimeout(LIMIT_MS);
    return page;
  }
}

function cleanUp() {
  services?.kill();
  // Nobody else has this account.
  for (const pid of attempt("ps", "-o", "pid=", "-u", PERSON)?.split("\n").filter(Boolean) ?? [])
    attempt("kill", "-KILL", pid.trim());
  attempt("userdel", PERSON);
  const added = installedPackages().filter((name) => !before.has(name));
  if (added.length > 0) apt("remove", ...added);
  rmSync(folder, { recursive: true, force: true });
}
