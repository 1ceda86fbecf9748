import { type BuildInfo, buildChannel } from "../app/release-channel";
import { reportMainError } from "../process/errors";
import { writeAppInfo } from "./app-info";
import { removeInstanceRecord, writeInstanceRecord } from "./instance";
import { type ProcessIdentity, transferLockHeld } from "./transfer-lock";
import { installTransferQuit } from "./transfer-quit";

interface StartupRecordsOptions {
  readonly build: BuildInfo;
  readonly userData: string;
  /** When this process began. */
  readonly startedAt: number;
  readonly identity: ProcessIdentity;
  readonly quit: () => void;
  /** Names a step to be done once the app quits. */
  readonly onQuit: (step: () => void) => void;
}

interface StartupRecords {
  /** False when the app must not start now; it is quitting then. */
  readonly ready: Promise<boolean>;
  /** Done once everything is written. */
  readonly complete: Promise<void>;
}

/** Whether another installation may be putting its data here, which this build must not disturb. */
export const guardsBetaStartup = (build: BuildInfo): boolean =>
  build.packaged && buildChannel(build).channel === "beta";

/** Tells other installations of Mivo that this one runs, and what it can read. */
export function startStartupRecords(options: StartupRecordsOptions): StartupRecords {
  const { build, userData, startedAt, quit, onQuit } = options;
  const ready = writeStartupRecords(options).catch((error) => {
    reportMainError(error, { site: "main.startup-records" });
    const mustKnow = guardsBetaStartup(build);
    if (mustKnow) quit();
    return !mustKnow;
  });
  const writeRest = async () => {
    if (!(await ready)) return;
    await writeAppInfo(userData, build.version);
    onQuit(installTransferQuit({ channel: buildChannel(build).channel, userData, startedAt, quit }));
  };
  return { ready, complete: writeRest() };
}

/** Writes down that this process runs here, until it quits. */
export async function writeStartupRecords(options: StartupRecordsOptions): Promise<boolean> {
  const { build, userData, identity, quit, onQuit } = options;
  const isTaken = async () => guardsBetaStartup(build) && transferLockHeld(userData, identity.isRunning);
  if (await isTaken()) {
    quit();
    return false;
  }
  await writeInstanceRecord(userData, process.pid);
  // Whoever took the lock in between has not seen this process.
  if (await isTaken()) {
    await removeInstanceRecord(userData);
    quit();
    return false;
  }

  let isRemoved = false;
  const addStartTime = async () => {
    const started = await identity.started;
    if (started !== undefined && !isRemoved) await writeInstanceRecord(userData, process.pid, started);
  };
  const written = addStartTime().catch((error) => reportMainError(error, { site: "main.instance.start" }));
  onQuit(() => {
    isRemoved = true;
    written
      .then(() => removeInstanceRecord(userData))
      .catch((error) => reportMainError(error, { site: "main.instance.remove" }));
  });
  return true;
}
