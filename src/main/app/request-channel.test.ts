import { appRequests } from "@mivo/shared/bridge/requests/app";
import { folderRequests } from "@mivo/shared/bridge/requests/folders";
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

const { pickFolder } = folderRequests;
const handle = (path?: string) => ({ path: path ?? "none", fileCount: 0 });
const invalid = { ok: false, error: "invalid" } as const;

describe("a request channel", () => {
  it.each([
    ["a frame inside the page", { url: "mivo://app/", parent: appPage }],
    ["a page from elsewhere", { url: "https://app/", parent: null }],
    ["a frame that is gone", null],
  ])("refuses %s before it looks at the payload", (_name, frame) => {
    const handler = served((channels) =>
      registerChannel(channels, pickFolder, { handle, refuse: () => invalid }),
    );
    expect(() => handler(from(frame), 7)).toThrow("mivo://app pages only");
  });

  it("answers a payload that does not fit without running the handler", () => {
    const refusing = served((channels) =>
      registerChannel(channels, pickFolder, { handle, refuse: () => invalid }),
    );
    const strict = served((channels) => registerChannel(channels, pickFolder, { handle }));
    expect(refusing(from(appPage), "")).toEqual(invalid);
    expect(() => strict(from(appPage), "")).toThrow(z.ZodError);
    expect([strict(from(appPage), "/home"), strict(from(appPage), undefined)]).toEqual([
      handle("/home"),
      handle(),
    ]);
  });

  it("hands over the sender, and no payload where the channel has none", () => {
    const seen: unknown[] = [];
    const handler = served((channels) =>
      registerChannel(channels, appRequests.appVersion, {
        handle: (...given) => String(seen.push(...given)),
      }),
    );
    handler(from(appPage), "sent by accident");
    expect(seen).toEqual([undefined, { page, frame: appPage }]);
  });
});
