/*
 * Answers the page's requests for the Runtime connection, a reconnect and the connection's
 * progress by passing them to the view or function given.
 */
import type { ConnectionProgress } from "@mivo/shared/bridge/contract";
import { runtimeRequests } from "@mivo/shared/bridge/requests/runtime";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import type { ConnectionView } from "./lifecycle";

export function registerConnectionIpc(channels: HostChannels, view: ConnectionView): void {
  registerChannel(channels, runtimeRequests.connection, { handle: () => view.current() });
  registerChannel(channels, runtimeRequests.reconnect, { handle: () => view.reconnect() });
}

export function registerConnectionProgressIpc(
  channels: HostChannels,
  progress: () => ConnectionProgress,
): void {
  // Calls `progress` at each request, so the page gets the state of that moment.
  registerChannel(channels, runtimeRequests.connectionProgress, { handle: () => progress() });
}
