// install-update.mjs NAME VERSION KEY PACKAGE: has Debian install a package that the owner of the key has signed, if it is no
// older version of the application that is installed under this name.
import { execFileSync, spawnSync } from "node:child_process";
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { openPackage } from "./signature.mjs";

/** The exit code for a package that is no update from the makers. */
const REFUSED = 77;
const REFUSAL = {
  en: "This file isn’t an update from the people who make Mivo, so it wasn’t installed.",
  nb: "Denne filen er ikke en oppdatering fra dem som lager Mivo, så den ble ikke installert.",
  pt: "Este arquivo não é uma atualização de quem faz o Mivo, por isso não foi instalado.",
};

const [name, version, makersKey, file] = process.argv.slice(2);

function isUpdate(copy) {
  const field = (key) => execFileSync("dpkg-deb", ["--field", copy, key], { encoding: "utf8" }).trim();
  if (field("Package") !== name) return false;
  // An older version may have holes that are known by now.
  return spawnSync("dpkg", ["--compare-versions", field("Version"), "ge", version]).status === 0;
}

/** Gives the exit code. The file may change at any time, so that Debian gets the very bytes that were checked. */
function installUpdate() {
  const content = openPackage(readFileSync(file), makersKey);
  if (!content) return REFUSED;
  const folder = mkdtempSync("/tmp/mivo-update-");
  try {
    const copy = join(folder, "Mivo.deb");
    writeFileSync(copy, content);
    if (!isUpdate(copy)) return REFUSED;
    // apt reads it as a user without rights. The system may be busy with updates of its own.
    chmodSync(copy, 0o644);
    chmodSync(folder, 0o755);
    const options = ["--yes", "--no-remove", "--option", "DPkg::Lock::Timeout=120"];
    const env = { ...process.env, LC_ALL: "C" };
    return spawnSync("apt-get", ["install", ...options, copy], { stdio: "inherit", env }).status ?? 1;
  } finally {
    rmSync(folder, { recursive: true });
  }
}

try {
  process.exitCode = installUpdate();
  if (process.exitCode === REFUSED) console.error(REFUSAL[process.env.LANG?.slice(0, 2)] ?? REFUSAL.en);
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
