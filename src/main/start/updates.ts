import type { UpdateStatus } from "@mivo/shared/bridge/contract";
import { appPushes } from "@mivo/shared/bridge/requests/app";
import { pushTo } from "../app/request-channel";
import { reportMainError } from "../process/errors";
import { writeLogLine } from "../process/log";
import type { ConnectionView, RuntimeSide } from "../runtime/lifecycle";
import { startAfterShown, startUpdater, type UpdateDriver, updaterProcess } from "../updates/driver";
import type { Startup } from "./start-parts";

/** Builds that something else updates have none. */
export const openUpdater = ({ host, build, quitAfterStop, windowShown }: Startup): UpdateDriver | undefined =>
  startUpdater({
    ...build,
    ...updaterProcess(host.app, process),
    updater: host.updater,
    start: startAfterShown(windowShown.happened),
    isOnline: host.network.isOnline,
    repeat: (step, intervalMs) => setInterval(step, intervalMs).unref(),
    log: writeLogLine,
    reportHandled: (error, report) => reportMainError(error, { ...report }),
    quit: quitAfterStop,
  });

interface UpdateFollowers {
  readonly runtime: Pick<RuntimeSide, "restart">;
  readonly connection: Pick<ConnectionView, "reconnect">;
}

/** An installation has stopped everything first. When it comes to nothing, the app goes on where it was. */
const isCalledOff = (status: UpdateStatus, last: UpdateStatus | undefined): boolean =>
  (status.state === "manual" && last?.state !== "manual") ||
  (status.state === "failed" && status.stage === "install");

/** Tells every page how an update stands. */
export function followUpdates(
  driver: Pick<UpdateDriver, "subscribe">,
  { host, quit, quitAfterStop }: Pick<Startup, "host" | "quit" | "quitAfterStop">,
  { runtime, connection }: UpdateFollowers,
): void {
  let last: UpdateStatus | undefined;
  const resume = async () => {
    quit.cancel();
    runtime.restart();
    quitAfterStop.reset();
    await connection.reconnect();
  };
  driver.subscribe((status) => {
    for (const { page } of host.windows.all()) pushTo(page, appPushes.onUpdateReady, status);
    if (isCalledOff(status, last)) void resume();
    last = status;
  });
}
