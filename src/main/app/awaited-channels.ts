import { REQUEST_CHANNELS } from "@mivo/shared/bridge/channels";
import type { HostChannels } from "../host";

type Handler = Parameters<HostChannels["handle"]>[1];

interface AwaitedChannels {
  /** In place of the host's own. */
  readonly channels: HostChannels;
  /** From now on, what nobody serves is refused. */
  readonly complete: () => void;
}

/** The page runs before all of Mivo does: what it asks too early waits for the part that serves it. */
export function awaitHandlers(host: HostChannels): AwaitedChannels {
  const awaited = new Map<string, (handler?: Handler) => void>();
  for (const channel of REQUEST_CHANNELS) {
    const handler = new Promise<Handler | undefined>((resolve) => awaited.set(channel, resolve));
    host.handle(channel, async (event, payload) => {
      const serve = await handler;
      if (!serve) throw new Error(`Nothing serves the channel ${channel}`);
      return serve(event, payload);
    });
  }
  const settle = (channel: string, handler?: Handler) => {
    if (!awaited.has(channel)) return;
    host.removeHandler(channel);
    awaited.get(channel)?.(handler);
    awaited.delete(channel);
  };
  return {
    channels: {
      handle(channel, handler) {
        settle(channel, handler);
        host.handle(channel, handler);
      },
      removeHandler: host.removeHandler,
    },
    complete() {
      for (const channel of awaited.keys()) settle(channel);
    },
  };
}
