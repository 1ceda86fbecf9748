import type { UpdateStatus } from "@mivo/shared/bridge/contract";
import { appRequests } from "@mivo/shared/bridge/requests/app";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import type { UpdateDriver } from "./driver";

/** Without a driver, in a build that something else updates, the page hears that there are no updates here. */
export function registerUpdateIpc(channels: HostChannels, driver: UpdateDriver | undefined): void {
  const status = (): UpdateStatus => driver?.status() ?? { state: "disabled" };
  registerChannel(channels, appRequests.updateStatus, { handle: status });
  registerChannel(channels, appRequests.installUpdate, {
    async handle(step) {
      await driver?.install(step);
      return status();
    },
  });
}
