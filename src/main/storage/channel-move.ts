import { join } from "node:path";
import type { MoveToStableStatus } from "@mivo/shared/bridge/contract";
import { appRequests } from "@mivo/shared/bridge/requests/app";
import { SCHEMA_VERSION } from "@mivo/shared/store-schema/version";
import { APP_IDENTITIES, type BuildInfo, buildChannel } from "../app/release-channel";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import type { ProcessRunner } from "../process/runner";
import { isRecordedRunning } from "../process/start-time";
import { DaemonRecordSchema } from "../runtime/daemon-record";
import { QUIT_GRACE_MS } from "../runtime/lifecycle";
import { runtimeDirectory } from "../runtime/paths";
import { readAppInfo } from "./app-info";
import { readInstanceRecord } from "./instance";
import { runStoreCommand } from "./prepare";
import { readJsonOrNull } from "./shared-file";
import { acquireTransferLock, type ProcessIdentity } from "./transfer-lock";
import { requestStableQuit } from "./transfer-quit";

/** Where the beta channel's installation keeps its files, beside those of this one. */
export const betaUserData = (appData: string): string => join(appData, APP_IDENTITIES.beta.productName);

export interface MoveToStableOptions {
  readonly build: BuildInfo;
  /** The own user-data folder. */
  readonly source: string;
  /** The folder of the installation that the data moves to. */
  readonly stable: string;
  /** The Runtime's command-line tool. */
  readonly command: string;
  /** Runs it as the other installation does. */
  readonly runStable: ProcessRunner;
  readonly identity: ProcessIdentity;
  /** Name of the application that opens links of a scheme, or "". */
  readonly protocolClientName: (scheme: string) => string;
  readonly stopOwnRuntime: () => Promise<void>;
  /** Has the own installation go on. */
  readonly restartOwnRuntime: () => Promise<unknown>;
  readonly openExternal: (url: string) => Promise<void>;
}

interface MoveToStable {
  checkMoveToStable(): Promise<MoveToStableStatus["status"]>;
  /** Fails when the data could not be moved; both installations are then as they were. */
  runMoveToStable(): Promise<MoveToStableStatus["status"]>;
}

/** Moves what a person did in the alpha app to the beta app, which is installed beside it. */
export function createMoveToStable(options: MoveToStableOptions): MoveToStable {
  const { source, stable, command, runStable, identity } = options;
  const { scheme } = APP_IDENTITIES.beta;
  let moving: Promise<MoveToStableStatus["status"]> | undefined;

  const check = async () => {
    if (buildChannel(options.build).channel !== "alpha") return "not-available";
    if (!options.protocolClientName(scheme)) return "not-installed";
    const info = await readAppInfo(stable);
    if (!info) return "open-once";
    return SCHEMA_VERSION > info.supportedSchema ? "newer-format" : "ready";
  };

  const transfer = async () => {
    let isOwnStopped = false;
    try {
      const stableLock = await acquireTransferLock(stable, source, identity);
      try {
        const ownLock = await acquireTransferLock(source, source, identity);
        try {
          await requestStableQuit(stable, identity.isRunning);
          await stopStableRuntime(command, runStable);
          await assertStableStopped(stable, identity.isRunning);
          isOwnStopped = true;
          await options.stopOwnRuntime();
          await assertStableStopped(stable, identity.isRunning);
          const args = ["__store-transfer", source, stableLock.nonce, ownLock.nonce];
          await runStoreCommand(command, runStable, args, false);
        } finally {
          await ownLock.release();
        }
      } finally {
        await stableLock.release();
      }
    } finally {
      if (isOwnStopped) await options.restartOwnRuntime();
    }
  };

  const move = async () => {
    const status = await check();
    if (status !== "ready") return status;
    await transfer();
    await options.openExternal(`${scheme}://open`);
    return status;
  };

  return {
    checkMoveToStable: check,
    runMoveToStable() {
      moving ??= move().finally(() => {
        moving = undefined;
      });
      return moving;
    },
  };
}

async function stopStableRuntime(command: string, run: ProcessRunner): Promise<void> {
  const result = await run(command, ["daemon", "stop"], { timeoutMs: QUIT_GRACE_MS });
  if (result.status !== "exited" || result.code !== 0) throw new Error("Stable Runtime stop failed");
}

async function assertStableStopped(userData: string, isRunning: ProcessIdentity["isRunning"]): Promise<void> {
  const instance = await readInstanceRecord(userData);
  if (instance && (await isRunning(instance.pid, instance.started)))
    throw new Error("Stable app is still running");
  const daemonFile = join(runtimeDirectory({ userData }), "run/daemon.json");
  const daemon = await readJsonOrNull(daemonFile, DaemonRecordSchema);
  if (daemon && (await isRecordedRunning(daemon))) throw new Error("Stable Runtime is still running");
}

export function registerMoveToStableIpc(channels: HostChannels, mover: MoveToStable): void {
  registerChannel(channels, appRequests.moveToStable, {
    async handle({ stage }): Promise<MoveToStableStatus> {
      const status = stage === "check" ? mover.checkMoveToStable() : mover.runMoveToStable();
      return { status: await status };
    },
  });
}
