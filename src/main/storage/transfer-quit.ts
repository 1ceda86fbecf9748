import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { replaceFile } from "@mivo/node/replace-file";
import { createCoalescedRun } from "@mivo/shared/values/serial-queue";
import { z } from "zod";
import type { ReleaseChannel } from "../app/release-channel";
import { reportMainError, reportTo } from "../process/errors";
import { readInstanceRecord } from "./instance";
import { readJsonOrNull, readTextOrNull, removeIfUnchanged } from "./shared-file";
import type { ProcessIdentity } from "./transfer-lock";
import { watchFileChange } from "./watch-file";

// Another installation asks this one to quit, because it wants to put its data here. Both talk through two files in
// the folder of the one that is asked.

export const TransferQuitRequestSchema = z.object({
  nonce: z.string().min(1),
  /** Milliseconds since the epoch. */
  requestedAt: z.int().min(0),
});
type TransferQuitRequest = z.infer<typeof TransferQuitRequestSchema>;

/** Repeats the request's nonce. */
export const TransferQuitAckSchema = z.object({ nonce: z.string().min(1), pid: z.int().positive() });

const REQUEST_MAX_AGE_MS = 30_000;
const ANSWER_LIMIT_MS = 15_000;
const ANSWER_POLL_MS = 100;

const requestFile = (userData: string) => join(userData, "transfer-quit.json");
const ackFile = (userData: string) => join(userData, "transfer-quit-ack.json");

interface TransferQuitOptions {
  readonly channel: ReleaseChannel;
  readonly userData: string;
  /** When this process began: older requests were meant for another one. */
  readonly startedAt: number;
  readonly quit: () => void;
}

/** Quits when another installation asks for it. Gives a function that ends the watch. */
export function installTransferQuit({ channel, userData, startedAt, quit }: TransferQuitOptions): () => void {
  if (channel !== "beta") return () => {};
  let hasAgreed = false;
  const check = createCoalescedRun(async () => {
    if (hasAgreed) return;
    hasAgreed = await answerQuitRequest(userData, startedAt);
    if (hasAgreed) quit();
  }, reportTo("main.transfer-quit"));
  const stop = watchFileChange(requestFile(userData), () => void check());
  // A request may have come while the app was starting.
  void check();
  return stop;
}

/** Whether there was a request that counts. It is gone afterwards in any case. */
async function answerQuitRequest(userData: string, startedAt: number): Promise<boolean> {
  const file = requestFile(userData);
  const text = await readTextOrNull(file);
  if (text === null) return false;
  const request = parseQuitRequest(text);
  const age = Date.now() - (request?.requestedAt ?? 0);
  const counts =
    request !== null && request.requestedAt >= startedAt && age >= 0 && age <= REQUEST_MAX_AGE_MS;
  if (counts) {
    const ack = { nonce: request.nonce, pid: process.pid };
    await replaceFile(ackFile(userData), JSON.stringify(ack));
  }
  await removeIfUnchanged(file, text);
  return counts;
}

function parseQuitRequest(text: string): TransferQuitRequest | null {
  try {
    return TransferQuitRequestSchema.parse(JSON.parse(text));
  } catch (error) {
    reportMainError(error, { site: "main.transfer-quit.parse" });
    return null;
  }
}

/** Asks the installation of a folder to quit, if it runs, and waits until it has. */
export async function requestStableQuit(
  userData: string,
  isRunning: ProcessIdentity["isRunning"],
  limitMs = ANSWER_LIMIT_MS,
): Promise<void> {
  const instance = await readInstanceRecord(userData);
  if (!instance || !(await isRunning(instance.pid, instance.started))) return;

  const request: TransferQuitRequest = { nonce: randomUUID(), requestedAt: Date.now() };
  const deadline = Date.now() + limitMs;
  const ownAck = async () => {
    const ack = await readJsonOrNull(ackFile(userData), TransferQuitAckSchema).catch(() => null);
    return ack?.nonce === request.nonce ? ack : null;
  };
  let hasAgreed = false;
  try {
    await replaceFile(requestFile(userData), JSON.stringify(request));
    for (let left = limitMs; left > 0; left = deadline - Date.now()) {
      hasAgreed ||= (await ownAck())?.pid === instance.pid;
      if (hasAgreed && !(await isRunning(instance.pid, undefined))) return;
      await sleep(Math.min(left, ANSWER_POLL_MS));
    }
    if (hasAgreed && !(await isRunning(instance.pid, instance.started))) return;
    throw new Error("Stable app did not acknowledge and stop within 15 seconds");
  } finally {
    await rm(requestFile(userData), { force: true });
    if (await ownAck()) await rm(ackFile(userData), { force: true });
  }
}
