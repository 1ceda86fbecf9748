/*
 * Counts sleeps and wakes, keeps the latest time of each and pushes each event to the page of
 * every window. A page can also ask for the stamps, which tells it of events that it was not open
 * to hear.
 */
import type { PowerEvent, PowerStamps } from "@mivo/shared/bridge/power-stamps";
import { runtimePushes, runtimeRequests } from "@mivo/shared/bridge/requests/runtime";
import { pushTo, registerChannel } from "../app/request-channel";
import type { HostChannels, HostWindow } from "../host";

interface PowerEventForwarder {
  /** Counts the event and tells every page. */
  forward(kind: PowerEvent): void;
  /** The number of sleeps and wakes so far. */
  epoch(): number;
  stamps(): PowerStamps;
}

export function powerEventForwarder(
  windows: () => readonly HostWindow[],
  now: () => number = Date.now,
): PowerEventForwarder {
  let epoch = 0;
  let stamps: PowerStamps = { suspend: null, resume: null };
  return {
    forward(kind) {
      epoch += 1;
      // A new object leaves stamps handed out earlier unchanged. It is set before the pushes, so a
      // page that asks on hearing the event gets the new time.
      stamps = { ...stamps, [kind]: now() };
      for (const { page } of windows()) pushTo(page, runtimePushes.onPowerEvent, kind);
    },
    epoch: () => epoch,
    stamps: () => stamps,
  };
}

export function registerPowerStampsIpc(channels: HostChannels, stamps: () => PowerStamps): void {
  registerChannel(channels, runtimeRequests.powerStamps, { handle: () => stamps() });
}
