import { mkdtemp, readdir, readFile, rm, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { ownIdentity } from "../process/start-time";
import { buildProgram, startProgram } from "./testing";
import { acquireTransferLock, TRANSFER_LOCK_STALE_MS, transferLockHeld } from "./transfer-lock";

let folder: string;
let lock: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-lock-"));
  lock = join(folder, "transfer.lock");
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const identity = ownIdentity();
const acquire = () => acquireTransferLock(folder, "/here", identity);
const isHeld = () => transferLockHeld(folder, identity.isRunning);
const record = (pid: number, started?: string) =>
  JSON.stringify({ pid, nonce: "n", source: "/there", started });
/** Older than any process id can get. */
const NOBODY = 2 ** 30;

async function writeOld(file: string, text: string): Promise<void> {
  await writeFile(file, text);
  const time = new Date(Date.now() - TRANSFER_LOCK_STALE_MS - 5000);
  await utimes(file, time, time);
}

it("is held by one until it is released, and leaves nothing behind", async () => {
  expect(await isHeld()).toBe(false);
  const held = await acquire();
  expect(JSON.parse(await readFile(lock, "utf8"))).toMatchObject({ pid: process.pid, source: "/here" });
  await expect(acquire()).rejects.toThrow("Stable transfer is locked");
  expect([await isHeld(), await held.check()]).toEqual([true, true]);
  await held.release();
  expect(await readdir(folder)).toEqual([]);
  await expect(held.verify()).rejects.toThrow("Stable transfer lock was lost");
});

it("stays with whoever took it over", async () => {
  const held = await acquire();
  await writeFile(lock, record(process.pid));
  await held.release();
  expect(await readFile(lock, "utf8")).toBe(record(process.pid));
});

describe.each([
  ["of a process that has ended", record(NOBODY), writeFile, true],
  ["of an earlier process with the same id", record(process.pid, "earlier"), writeFile, true],
  ["that is damaged and old", "{", writeOld, true],
  ["that is damaged and new", "{", writeFile, false],
  ["of a running process, however old", record(process.pid), writeOld, false],
])("a lock %s", (_, text, write, isFree) => {
  it(isFree ? "is taken over" : "is respected", async () => {
    await write(lock, text);
    expect(await isHeld()).toBe(!isFree);
    await write(lock, text);
    if (isFree) await (await acquire()).release();
    else await expect(acquire()).rejects.toThrow("Stable transfer is locked");
    expect(await readdir(folder)).toEqual(isFree ? [] : ["transfer.lock"]);
  });

  it(`${isFree ? "goes" : "does not go"} to a second taker while somebody is at it`, async () => {
    await writeFile(lock, record(NOBODY));
    await write(`${lock}.reclaim`, text);
    expect(await isHeld()).toBe(!isFree);
    if (isFree) await (await acquire()).release();
    else await expect(acquire()).rejects.toThrow("Stable transfer lock is being reclaimed");
  });
});

/** Takes the lock again and again; half of the time it leaves it behind as a process does that dies. */
const CONTENDER = `
import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ownIdentity } from "./../process/start-time";
import { acquireTransferLock, TransferLockBusyError } from "./transfer-lock";

const [folder, inside] = process.argv.slice(2);
const end = Date.now() + 2500;
const died = join(folder, "died-" + process.pid);
let entries = 0;
while (Date.now() < end || entries < 5) {
  try {
    const lock = await acquireTransferLock(folder, "/contender", ownIdentity());
    writeFileSync(inside, String(process.pid), { flag: "wx" });
    await new Promise((resolve) => setImmediate(resolve));
    rmSync(inside);
    entries += 1;
    if (entries % 2) {
      writeFileSync(died, JSON.stringify({ pid: ${NOBODY}, nonce: process.pid + "-" + entries, source: "/" }));
      renameSync(died, join(folder, "transfer.lock"));
    } else await lock.release();
  } catch (error) {
    if (!(error instanceof TransferLockBusyError)) throw error;
  }
}
`;

it("has one holder among processes that race for it and die with it", async () => {
  const program = await buildProgram(folder, CONTENDER);
  const contenders = Array.from({ length: 6 }, () =>
    startProgram(program, join(folder, "locked"), join(folder, "inside")),
  );
  await Promise.all(contenders.map(({ output }) => output));
  // One that met another inside has ended with an error.
  expect(contenders.map(({ child }) => child.exitCode)).toEqual([0, 0, 0, 0, 0, 0]);
});
