import type { Channel } from "@mivo/shared/bridge/channels";
import type { ChannelEvent, HostChannels, HostWindow } from "../host";

// The sides of a desktop host that the tests of channels need.

const appFrame = { url: "mivo://app/", parent: null };

/** Channels that the test calls as the application's page, or as another frame. */
export function testChannels() {
  const handlers = new Map<string, (event: ChannelEvent, payload: unknown) => unknown>();
  const channels: HostChannels = {
    handle: (channel, handler) => void handlers.set(channel, handler),
    removeHandler: (channel) => void handlers.delete(channel),
  };
  const call = async (channel: Channel, payload?: unknown, senderFrame = appFrame): Promise<unknown> =>
    handlers.get(channel)?.(
      { senderFrame, sender: { id: 1, hasBeenGiven: (path: string) => path.endsWith("/dropped") } as never },
      payload,
    );
  return { channels, call };
}

/** A window whose page keeps what is pushed to it. */
export function testWindow() {
  const pushed: unknown[] = [];
  const page = { isDestroyed: () => false, send: (...message: unknown[]) => void pushed.push(message) };
  return { window: { page } as unknown as HostWindow, pushed };
}
