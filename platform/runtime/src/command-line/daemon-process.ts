import { spawn } from "node:child_process";
import { closeSync, mkdirSync, openSync } from "node:fs";
import { request } from "node:http";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { type DaemonRecord, readDaemonRecord } from "../daemon/daemon-record";
import type { DaemonAddress, StartMessage } from "../daemon/main";

const ANSWER_MS = 2000;
const CONNECT_MS = 30_000;
const STOP_MS = 15_000;
/** How long to wait for another process's daemon before trying again to start one. */
const OCCUPIED_MS = 500;

const daemonUrl = ({ port }: DaemonRecord) => `http://127.0.0.1:${port}`;

/** Asks a daemon over plain HTTP: loading `fetch` would take longer than the rest of the command. */
function ask(daemon: DaemonRecord, method: "GET" | "POST", path: string): Promise<unknown> {
  const options = {
    method,
    headers: { authorization: `Bearer ${daemon.token}` },
    agent: false,
    signal: AbortSignal.timeout(ANSWER_MS),
  };
  return new Promise((resolve, reject) => {
    const asked = request(daemonUrl(daemon) + path, options, (answer) => {
      if (answer.statusCode === 200) {
        json(answer).then(resolve, reject);
      } else {
        answer.resume();
        resolve(null);
      }
    });
    asked.on("error", reject).end();
  });
}

/** The daemon that runs in a folder and answers; null when there is none. */
export async function findDaemon(directory: string): Promise<DaemonRecord | null> {
  const record = readDaemonRecord(directory);
  if (!record) return null;
  const health = (await ask(record, "GET", "/health").catch(() => null)) as { pid?: unknown } | null;
  return health?.pid === record.pid ? record : null;
}

class DaemonStartError extends Error {
  /** The operating system's or the database's name for the failure. */
  readonly code: string | null;

  constructor(message: string, code: string | null) {
    super(message);
    this.name = "DaemonStartError";
    this.code = code;
  }
}

/**
 * Joins the daemon of a folder, or starts one. Whoever else does so at the same time gets the same one, because a
 * daemon holds its folder's lock for as long as it lives.
 */
export async function connectDaemon(directory: string, onStarting: () => void): Promise<DaemonAddress> {
  const deadline = Date.now() + CONNECT_MS;
  let running = await findDaemon(directory);
  if (!running) onStarting();
  while (!running) {
    if (Date.now() > deadline) throw new DaemonStartError("The running daemon does not answer", null);
    const outcome = await startProcess(directory);
    if (outcome.type === "started") return outcome.address;
    if (outcome.type === "failed") throw new DaemonStartError(outcome.message, outcome.code);
    const patience = Date.now() + OCCUPIED_MS;
    do {
      running = await findDaemon(directory);
      if (!running) await sleep(20);
    } while (!running && Date.now() < patience);
  }
  return { url: daemonUrl(running), token: running.token };
}

/** Starts a daemon in a process group of its own, so that it outlives the program that wanted it. */
function startProcess(directory: string): Promise<StartMessage> {
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  // What Node itself has to say of a crash then stands among the daemon's own lines.
  const log = openSync(join(directory, "runtime.log"), "a", 0o600);
  const program = fileURLToPath(new URL("./daemon.js", import.meta.url));
  const child = spawn(process.execPath, [program, directory], {
    cwd: directory,
    detached: true,
    stdio: ["ignore", "ignore", log, "ipc"],
    windowsHide: true,
  });
  closeSync(log);
  return new Promise((resolve) => {
    const settle = (message: StartMessage) => {
      if (child.connected) child.disconnect();
      child.unref();
      resolve(message);
    };
    child.once("message", (message) => settle(message as StartMessage));
    child.once("error", (error: NodeJS.ErrnoException) =>
      settle({ type: "failed", message: error.message, code: error.code ?? null }),
    );
    child.once("exit", (code, signal) =>
      settle({ type: "failed", message: `The daemon ended at once (${signal ?? code})`, code: null }),
    );
  });
}

/** Stops the daemon of a folder and waits until it has let go of it; false when none was running. */
export async function stopDaemon(directory: string): Promise<boolean> {
  const daemon = await findDaemon(directory);
  if (!daemon) return false;
  // Whether it heard shows in its letting go of the folder.
  await ask(daemon, "POST", "/daemon/stop").catch(() => {});
  const deadline = Date.now() + STOP_MS;
  // The database takes long to load, and whoever connects has no use for it.
  const { lockFolder } = await import("../store/folder-lock");
  for (;;) {
    const unlock = lockFolder(directory);
    if (unlock) {
      unlock();
      return true;
    }
    if (Date.now() > deadline) throw new Error("The daemon did not stop");
    await sleep(20);
  }
}
