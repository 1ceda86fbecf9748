import { APP_VERSION_CHANNEL } from "@mivo/shared/bridge/channels";
import { expect, it } from "vitest";
import { createChannels } from "../../../platform/desktop-host/src/window/channels";
import type { ChannelEvent } from "../host";
import { awaitHandlers } from "./awaited-channels";

const event = {} as ChannelEvent;

it("answers what was asked before anybody served it, and refuses what nobody serves in the end", async () => {
  const host = createChannels();
  const { channels, complete } = awaitHandlers(host);
  const early = host.dispatch(event, APP_VERSION_CHANNEL, "early");
  const unserved = host.dispatch(event, "mivo:account", undefined);
  channels.handle(APP_VERSION_CHANNEL, (_event, payload) => `served ${payload}`);
  complete();
  await expect(early).resolves.toBe("served early");
  await expect(unserved).rejects.toThrow("Nothing serves the channel mivo:account");
  await expect(host.dispatch(event, APP_VERSION_CHANNEL, "late")).resolves.toBe("served late");
  await expect(host.dispatch(event, "mivo:account", undefined)).rejects.toThrow("Nothing serves");
  expect(() => channels.handle(APP_VERSION_CHANNEL, () => {})).toThrow("has a handler already");
});
