import { UPDATE_READY_CHANNEL } from "@mivo/shared/bridge/channels";
import type { UpdateStatus } from "@mivo/shared/bridge/contract";
import type { HostWindow } from "../host";
import type { ConnectionView, RuntimeSide } from "../runtime/lifecycle";
import type { UpdateDriver } from "../updates/driver";
import type { QuitAfterStop, QuitState } from "./quit";

export interface UpdateFollowers {
  readonly windows: () => readonly HostWindow[];
  readonly quit: QuitState;
  readonly quitAfterStop: QuitAfterStop;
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
  { windows, quit, quitAfterStop, runtime, connection }: UpdateFollowers,
): void {
  let last: UpdateStatus | undefined;
  const resume = async () => {
    quit.cancel();
    await runtime.restart();
    quitAfterStop.reset();
    await connection.reconnect();
  };
  driver.subscribe((status) => {
    for (const { page } of windows()) page.send(UPDATE_READY_CHANNEL, status);
    if (isCalledOff(status, last)) void resume();
    last = status;
  });
}
