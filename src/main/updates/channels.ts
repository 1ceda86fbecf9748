import { UPDATE_INSTALL_CHANNEL, UPDATE_STATUS_CHANNEL } from "@mivo/shared/bridge/channels";
import { type UpdateStatus, UpdateStepSchema } from "@mivo/shared/bridge/contract";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import type { UpdateDriver } from "./driver";

/** Without a driver, in a build that something else updates, the page hears that there are no updates here. */
export function registerUpdateIpc(channels: HostChannels, driver: UpdateDriver | undefined): void {
  const status = (): UpdateStatus => driver?.status() ?? { state: "disabled" };
  registerChannel(channels, UPDATE_STATUS_CHANNEL, { handle: status });
  registerChannel(channels, UPDATE_INSTALL_CHANNEL, {
    payload: UpdateStepSchema,
    async handle(step) {
      await driver?.install(step);
      return status();
    },
  });
}
