import type { RequestChannel } from "@mivo/shared/bridge/channels";
import type { z } from "zod";
import type { ChannelEvent, HostChannels, HostFrame, HostPage } from "../host";
import { isAppPageUrl } from "./page-url";

/** The frame that sent a request, if it is the app's own page; frames inside it and other pages are refused. */
export function assertAppSender(event: ChannelEvent): HostFrame {
  const frame = event.senderFrame;
  if (!frame || frame.parent || !isAppPageUrl(frame.url)) throw new Error("mivo://app pages only");
  return frame;
}

/** The page that a request came from. */
export interface AppSender {
  readonly page: HostPage;
  readonly frame: HostFrame;
}

interface ChannelHandler<Payload extends z.ZodType> {
  /** Shape of what the page sends. Without it the channel carries no payload and ignores one. */
  readonly payload?: Payload;
  /** Answers a payload that does not fit; without it the page's call fails with what is wrong. */
  readonly refuse?: (error: z.ZodError) => unknown;
  readonly handle: (payload: z.output<Payload>, sender: AppSender) => unknown;
}

/**
 * Serves one request channel, and is the only way to do so: the sender is checked first, then the payload,
 * and only then the handler runs.
 */
export function registerChannel<Payload extends z.ZodType = z.ZodUndefined>(
  channels: HostChannels,
  channel: RequestChannel,
  { payload, refuse, handle }: ChannelHandler<Payload>,
): void {
  channels.handle(channel, (event, sent) => {
    const sender: AppSender = { page: event.sender, frame: assertAppSender(event) };
    const checked = payload?.safeParse(sent);
    if (!checked?.error) return handle(checked?.data as z.output<Payload>, sender);
    if (!refuse) throw checked.error;
    return refuse(checked.error);
  });
}
