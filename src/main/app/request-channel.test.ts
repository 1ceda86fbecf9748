import { APP_VERSION_CHANNEL, PICK_FOLDER_CHANNEL } from "@mivo/shared/bridge/channels";
import { describe, expect, it } from "vitest";
import { z } from "zod";
import type { ChannelEvent, HostChannels, HostFrame, HostPage } from "../host";
import { registerChannel } from "./request-channel";

type Served = Parameters<HostChannels["handle"]>[1];

function served(register: (channels: HostChannels) => void): Served {
  let handler: Served | undefined;
  register({ handle: (_channel, given) => (handler = given), removeHandler: () => {} });
  if (!handler) throw new Error("Nothing was registered");
  return handler;
}

const page = { id: 1 } as HostPage;
const from = (senderFrame: HostFrame | null): ChannelEvent => ({ senderFrame, sender: page });
const appPage: HostFrame = { url: "mivo://app/#/chats", parent: null };

const folder = { payload: z.string().min(1).optional(), handle: (path?: string) => path ?? "none" };

describe("a request channel", () => {
  it.each([
    ["a frame inside the page", { url: "mivo://app/", parent: appPage }],
    ["a page from elsewhere", { url: "https://app/", parent: null }],
    ["a frame that is gone", null],
  ])("refuses %s before it looks at the payload", (_name, frame) => {
    const handler = served((channels) =>
      registerChannel(channels, PICK_FOLDER_CHANNEL, { ...folder, refuse: () => "refused" }),
    );
    expect(() => handler(from(frame), 7)).toThrow("mivo://app pages only");
  });

  it("answers a payload that does not fit without running the handler", () => {
    const refusing = served((channels) =>
      registerChannel(channels, PICK_FOLDER_CHANNEL, { ...folder, refuse: ({ issues }) => issues.length }),
    );
    const strict = served((channels) => registerChannel(channels, PICK_FOLDER_CHANNEL, folder));
    expect(refusing(from(appPage), "")).toBe(1);
    expect(() => strict(from(appPage), "")).toThrow(z.ZodError);
    expect([strict(from(appPage), "/home"), strict(from(appPage), undefined)]).toEqual(["/home", "none"]);
  });

  it("hands over the sender, and no payload where the channel has none", () => {
    const handler = served((channels) =>
      registerChannel(channels, APP_VERSION_CHANNEL, { handle: (payload, sender) => [payload, sender] }),
    );
    expect(handler(from(appPage), "sent by accident")).toEqual([undefined, { page, frame: appPage }]);
  });
});
