import { spawn } from "node:child_process";
import { closeSync, mkdirSync, openSync } from "node:fs";
import { request } from "node:http";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { processStart } from "@mivo/node/process-start";
import { secretsEqual } from "@mivo/node/secrets-equal";
import { type RelayState, RelayStateSchema } from "@mivo/shared/relay/presence";
import { z } from "zod";
import { type DaemonRecord, readDaemonRecord } from "../daemon/daemon-record";
import type { DaemonAddress, StartSecrets } from "../daemon/start-daemon";
import { newToken, ownerProof, ownerToken } from "../runtime/access";
import type { Order, Outcome } from "./coming-daemon";
import type { BecomeDaemon } from "./command-line";

const ANSWER_MS = 2000;
const CONNECT_MS = 30_000;
const STOP_MS = 15_000;
/** How long to wait for another process's daemon before trying again to start one. */
const OCCUPIED_MS = 500;
/** A daemon that has answered nobody for that long hangs. Sooner, it or the computer may only be very busy. */
const HANGS_AFTER_MS = 20_000;

const StateSchema = z.object({ state: RelayStateSchema });

export const daemonUrl = ({ port }: DaemonRecord) => `http://127.0.0.1:${port}`;

/** Asks a daemon over plain HTTP: loading `fetch` would take longer than the rest of the command. */
function ask(daemon: DaemonRecord, method: "GET" | "POST", path: string): Promise<unknown> {
  const options = {
    method,
    headers: { authorization: `Bearer ${daemon.watch_key}` },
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

/** How the daemon of a folder is connected to the relay, if one runs; `isNew` has it follow a changed sign-in first. */
export async function daemonRelayState(directory: string, isNew: boolean): Promise<RelayState | null> {
  const record = readDaemonRecord(directory);
  const answer = record && (await ask(record, isNew ? "POST" : "GET", "/relay").catch(() => null));
  return StateSchema.safeParse(answer).data?.state ?? null;
}

/** The token of a running daemon; null when it has another owner, or is not the one that its record names. */
async function tokenOf(daemon: DaemonRecord, ownerKey: string): Promise<string | null> {
  const token = ownerToken(ownerKey, daemon.seed);
  const challenge = newToken();
  const health = await ask(daemon, "GET", `/health?challenge=${challenge}`).catch(() => null);
  const { proof } = (health ?? {}) as { proof?: unknown };
  const isProven =
    typeof proof === "string" && secretsEqual(proof, ownerProof(token, challenge, daemon.port));
  return isProven ? token : null;
}

/** The owner's daemon of a folder, where it runs. */
export async function joinDaemon(
  directory: string,
  ownerKey: string,
): Promise<DaemonAddress | "none" | "another's"> {
  const running = await findDaemon(directory);
  if (!running) return "none";
  const token = await tokenOf(running, ownerKey);
  return token === null ? "another's" : { url: daemonUrl(running), token };
}

/**
 * Makes this process the owner's daemon of a folder, or joins the one that runs. Whoever else does so with the same key at
 * the same time gets the same one, because a daemon holds its folder's lock for as long as it lives. One that was left over
 * from an owner who is gone has to make room: nobody can prove to be that owner any more. So has one that hangs.
 */
export async function startOrJoinDaemon(
  directory: string,
  secrets: StartSecrets,
  becomeDaemon: BecomeDaemon,
  hangsAfterMs = HANGS_AFTER_MS,
): Promise<DaemonAddress> {
  const began = Date.now();
  let joined = await joinDaemon(directory, secrets.ownerKey);
  while (typeof joined === "string") {
    const waited = Date.now() - began;
    if (waited > CONNECT_MS) throw new Error("The running daemon does not answer");
    if (joined === "another's") await stopDaemon(directory);
    else if (waited > hangsAfterMs) endHangingDaemon(directory);
    const started = await becomeDaemon(secrets);
    if (started) return started;
    const patience = Date.now() + OCCUPIED_MS;
    do {
      joined = await joinDaemon(directory, secrets.ownerKey);
      if (joined === "none") await sleep(20);
    } while (joined === "none" && Date.now() < patience);
  }
  return joined;
}

/** Has a process of its own take the command, so that the daemon outlives whoever wanted it. */
export function orderDaemon(directory: string, args: readonly string[], input: string): Promise<Outcome> {
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  // What Node itself has to say of a crash then stands among the daemon's own lines.
  const log = openSync(join(directory, "runtime.log"), "a", 0o600);
  const tool = fileURLToPath(new URL("./mivo.js", import.meta.url));
  const { MIVO_DESKTOP_VAULT_PIPE: _, ...env } = process.env;
  const child = spawn(process.execPath, [tool, "__await-orders"], {
    cwd: directory,
    env,
    detached: true,
    stdio: ["ignore", "ignore", log, "ipc"],
    windowsHide: true,
  });
  closeSync(log);
  // Arguments and environment of a process can be read by all others of the same person.
  const order: Order = { id: 0, args, input };
  child.send(order, () => {});
  return new Promise((resolve, reject) => {
    child.once("message", (outcome) => {
      if (child.connected) child.disconnect();
      child.unref();
      resolve(outcome as Outcome);
    });
    child.once("error", reject);
    child.once("exit", (code, signal) => reject(new Error(`The daemon ended at once (${signal ?? code})`)));
  });
}

/** Only the very process that the record names, which has let nobody know that it is well. */
function endHangingDaemon(directory: string): void {
  const daemon = readDaemonRecord(directory);
  if (!daemon?.process_start || processStart(daemon.pid) !== daemon.process_start) return;
  process.kill(daemon.pid, "SIGKILL");
}

/** Stops the daemon of a folder and waits until it has let go of it; false when none was running. */
export async function stopDaemon(directory: string): Promise<boolean> {
  const daemon = readDaemonRecord(directory);
  if (!daemon) return false;
  const isWell = (await findDaemon(directory)) !== null;
  // Whether it heard shows in its letting go of the folder.
  if (isWell) await ask(daemon, "POST", "/daemon/stop").catch(() => {});
  const deadline = Date.now() + STOP_MS;
  // The database takes long to load, and whoever connects has no use for it.
  const { lockFolder } = await import("../store/folder-lock");
  for (;;) {
    const unlock = lockFolder(directory);
    if (unlock) {
      unlock();
      return isWell;
    }
    if (Date.now() > deadline) throw new Error("The daemon did not stop");
    await sleep(20);
  }
}
