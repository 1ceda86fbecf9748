import type { ChannelEvent, HostChannels } from "../../../../src/main/host";

export interface Channels extends HostChannels {
  /** Hands a request to its handler; fails with what the handler throws. */
  dispatch(event: ChannelEvent, channel: string, payload: unknown): Promise<unknown>;
}

export function createChannels(): Channels {
  const handlers = new Map<string, Parameters<HostChannels["handle"]>[1]>();
  return {
    handle(channel, handler) {
      if (handlers.has(channel)) throw new Error(`The channel ${channel} has a handler already`);
      handlers.set(channel, handler);
    },
    removeHandler: (channel) => void handlers.delete(channel),
    async dispatch(event, channel, payload) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nothing serves the channel ${channel}`);
      return handler(event, payload);
    },
  };
}
