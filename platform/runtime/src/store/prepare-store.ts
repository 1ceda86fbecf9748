import {
  accessSync,
  constants,
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join, sep } from "node:path";
import type { StorePlan } from "@mivo/shared/store-schema/plan";
import Database from "better-sqlite3";
import { lockFolder } from "./folder-lock";
import { newerStoreError } from "./obstacle";
import { appliedSteps, isNewerStore, openStore, STORE_FILE, STORE_MARK } from "./store";

/** Whether a reset keeps the settings that name the services of a development build. */
type ResetMode = "packaged" | "preserve-services";

/** The folder that holds the Runtime folder and everything else of one installation. */
export const storeRoot = (directory: string) => dirname(directory);

const RESET_MARK = "store.reset";
// A transfer first arrives whole beside the folder that it replaces, and then moves in.
const arrivedFolder = (directory: string) => `${directory}.arrived`;
const enteringFolder = (directory: string) => `${directory}.entering`;

/** What has to happen before a daemon can open the store of a Runtime folder. */
export function planStore(directory: string): Omit<StorePlan, "root"> {
  requireWritable(directory);
  const begun = [arrivedFolder(directory), enteringFolder(directory), join(directory, RESET_MARK)];
  if (begun.some((file) => existsSync(file))) return { action: "resume" };
  if (!existsSync(join(directory, STORE_FILE))) {
    return { action: existsSync(join(directory, STORE_MARK)) ? "confirm_recover" : "initialize" };
  }
  switch (storeCondition(directory)) {
    case "sound":
      return { action: "ready" };
    case "damaged":
      return { action: "confirm_recover", damaged: true };
    case "outdated":
      return { action: "confirm_reset" };
    case "newer":
      throw newerStoreError();
  }
}

/** SQLite opens a store that it may not write to, and fails later. */
function requireWritable(directory: string): void {
  let path = join(directory, STORE_FILE);
  if (existsSync(path)) accessSync(path, constants.W_OK);
  do path = dirname(path);
  while (!existsSync(path));
  accessSync(path, constants.W_OK);
}

function storeCondition(directory: string): "sound" | "damaged" | "outdated" | "newer" {
  // To open an empty one would make it a new store, and delete what its log may still hold.
  const hadContent = existsSync(join(directory, STORE_MARK));
  if (hadContent && statSync(join(directory, STORE_FILE)).size === 0) return "damaged";
  try {
    const database = new Database(join(directory, STORE_FILE), { fileMustExist: true });
    try {
      const applied = appliedSteps(database);
      if (isNewerStore(applied)) return "newer";
      // A store from before the migration steps were counted. One without tables was only just being made.
      const tables = database.prepare("SELECT count(*) FROM sqlite_schema").pluck().get();
      return applied.core === 0 && tables !== 0 ? "outdated" : "sound";
    } finally {
      database.close();
    }
  } catch (error) {
    const code = error instanceof Database.SqliteError ? error.code : "";
    if (code === "SQLITE_NOTADB" || code.startsWith("SQLITE_CORRUPT")) return "damaged";
    throw error;
  }
}

/** Makes sure that whoever asks holds the transfer lock of the folder, whose nonce nobody else knows. */
function requireTransferLock(root: string, nonce: string | undefined): void {
  let held: unknown;
  try {
    held = (JSON.parse(readFileSync(join(root, "transfer.lock"), "utf8")) as { nonce?: unknown }).nonce;
  } catch {}
  if (nonce === undefined || held !== nonce) throw new Error("The transfer lock is not held");
}

function withFolder<Result>(directory: string, run: () => Result): Result {
  const unlock = lockFolder(directory);
  if (!unlock) throw new Error("The Runtime is still running");
  try {
    return run();
  } finally {
    unlock();
  }
}

/** Carries out what `planStore` found necessary. */
export function resetStore(
  directory: string,
  nonce: string | undefined,
  action: StorePlan["action"],
  mode: ResetMode,
): void {
  requireTransferLock(storeRoot(directory), nonce);
  withFolder(directory, () => {
    if (action !== planStore(directory).action)
      throw new Error("The store has changed since it was looked at");
    if (action === "resume" && !existsSync(join(directory, RESET_MARK))) return finishTransfer(directory);
    if (action === "confirm_recover") setDamagedStoreAside(directory);
    if (action === "confirm_reset" || action === "resume") deleteData(directory, mode);
    openStore(directory).close();
    rmSync(join(directory, RESET_MARK), { force: true });
  });
}

const storeFiles = (directory: string) =>
  readdirSync(directory).filter((name) => name === STORE_FILE || name.startsWith(`${STORE_FILE}-`));

/** A damaged store may still hold what a specialist can save. */
function setDamagedStoreAside(directory: string): void {
  const time = Date.now();
  for (const name of storeFiles(directory)) {
    renameSync(join(directory, name), join(directory, `damaged-${time}-${name}`));
  }
}

/** Not the person's data: the lock, the log, and what the rest of the installation is known and unlocked by. */
const KEPT_FILES = ["run", "runtime.log", "install-id", "vault.key", RESET_MARK];

function deleteData(directory: string, mode: ResetMode): void {
  writeFileSync(join(directory, RESET_MARK), "");
  const kept = mode === "preserve-services" ? [...KEPT_FILES, "runtime.toml"] : KEPT_FILES;
  for (const name of readdirSync(directory)) {
    if (!kept.includes(name)) rmSync(join(directory, name), { recursive: true, force: true });
  }
}

/** What belongs to one installation and does not move to another. */
const STAYING_FILES = ["run", "runtime.log", "runtime.log.1", "install-id", "vault.key"];

/** Replaces the data of a Runtime folder by a copy of another's, whole or not at all. */
export function transferStore(
  source: string,
  target: string,
  nonces: { readonly source: string | undefined; readonly target: string | undefined },
): void {
  requireTransferLock(storeRoot(source), nonces.source);
  requireTransferLock(storeRoot(target), nonces.target);
  withFolder(source, () =>
    withFolder(target, () => {
      if (planStore(source).action !== "ready") throw new Error("There is no store to transfer");
      const copying = `${target}.copying`;
      rmSync(copying, { recursive: true, force: true });
      mkdirSync(copying, { mode: 0o700 });
      for (const name of readdirSync(source)) {
        if (!STAYING_FILES.includes(name)) {
          const options = { recursive: true, verbatimSymlinks: true, filter: isCopyable };
          cpSync(join(source, name), join(copying, name), options);
        }
      }
      renameOwnFolders(copying, source, target);
      renameSync(copying, arrivedFolder(target));
      finishTransfer(target);
    }),
  );
}

/** Sockets and pipes belong to running programs: the application itself has one here. */
export function isCopyable(path: string): boolean {
  const stats = lstatSync(path);
  return stats.isFile() || stats.isDirectory() || stats.isSymbolicLink();
}

/** Chats outside projects work in folders of the Runtime's own, whose paths stand in the store. */
function renameOwnFolders(copy: string, source: string, target: string): void {
  const database = new Database(join(copy, STORE_FILE), { fileMustExist: true });
  try {
    const paths = { old: source + sep, new: target + sep };
    const inJson = (path: string) => JSON.stringify(path).slice(1, -1);
    const texts = { old: inJson(paths.old), new: inJson(paths.new) };
    database
      .transaction(() => {
        database
          .prepare(
            "UPDATE sessions SET cwd = @new || substr(cwd, length(@old) + 1) WHERE instr(cwd, @old) = 1",
          )
          .run(paths);
        database
          .prepare(
            `UPDATE sessions SET writable_dirs = replace(writable_dirs, @old, @new),
               ask_paths = replace(ask_paths, @old, @new)`,
          )
          .run(texts);
        database
          .prepare(
            "UPDATE app_records SET value_json = replace(value_json, @old, @new) WHERE instr(value_json, @old)",
          )
          .run(texts);
      })
      .immediate();
  } finally {
    database.close();
  }
}

/** Each step can be taken again after an interruption. */
function finishTransfer(directory: string): void {
  const entering = enteringFolder(directory);
  if (existsSync(arrivedFolder(directory))) {
    for (const name of readdirSync(directory)) {
      if (!STAYING_FILES.includes(name)) rmSync(join(directory, name), { recursive: true, force: true });
    }
    renameSync(arrivedFolder(directory), entering);
  }
  for (const name of readdirSync(entering)) renameSync(join(entering, name), join(directory, name));
  rmSync(entering, { recursive: true });
}
