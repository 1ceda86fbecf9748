import {
  CONNECTION_CHANNEL,
  CONNECTION_PROGRESS_CHANNEL,
  RECONNECT_CHANNEL,
} from "@mivo/shared/bridge/channels";
import type { ConnectionProgress } from "@mivo/shared/bridge/contract";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import type { ConnectionView } from "./lifecycle";

export function registerConnectionIpc(channels: HostChannels, view: ConnectionView): void {
  registerChannel(channels, CONNECTION_CHANNEL, { handle: () => view.current() });
  registerChannel(channels, RECONNECT_CHANNEL, { handle: () => view.reconnect() });
}

export function registerConnectionProgressIpc(
  channels: HostChannels,
  progress: () => ConnectionProgress,
): void {
  registerChannel(channels, CONNECTION_PROGRESS_CHANNEL, { handle: () => progress() });
}
