import { CHANNELS, type Channel, type PushMember, type RequestMember } from "@mivo/shared/bridge/channels";
import type { BridgePush, BridgeRequest, PushBody, RequestAnswer } from "@mivo/shared/bridge/requests/define";
import type { AnySchema } from "@mivo/shared/values/any-schema";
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
interface AppSender {
  readonly page: HostPage;
  readonly frame: HostFrame;
}

interface ChannelHandler<Request extends BridgeRequest, Payload extends AnySchema> {
  /** For a handler that answers what does not fit by itself: what it takes instead. */
  readonly payload?: Payload;
  /** Answers a payload that does not fit; without it the page's call fails with what is wrong. */
  readonly refuse?: (error: z.core.$ZodError) => RequestAnswer<Request>;
  readonly handle: (
    payload: z.output<Payload>,
    sender: AppSender,
  ) => RequestAnswer<Request> | Promise<RequestAnswer<Request>>;
}

/** The channel that a member of the bridge uses. */
const channelOf = (member: RequestMember | PushMember): Channel =>
  (Object.keys(CHANNELS) as Channel[]).find((channel) =>
    Object.values<string>(CHANNELS[channel]).includes(member),
  ) as Channel;

/**
 * Serves one request of the page, and is the only way to do so: the sender is checked first, then the payload,
 * and only then the handler runs.
 */
export function registerChannel<
  Request extends BridgeRequest,
  Payload extends AnySchema = Request["payload"],
>(
  channels: HostChannels,
  request: Request,
  { payload, refuse, handle }: ChannelHandler<Request, Payload>,
): void {
  channels.handle(channelOf(request.member), (event, sent) => {
    const sender: AppSender = { page: event.sender, frame: assertAppSender(event) };
    const checked = (payload ?? request.payload).safeParse(sent);
    if (!checked.error) return handle(checked.data as z.output<Payload>, sender);
    if (!refuse) throw checked.error;
    return refuse(checked.error);
  });
}

/** Tells a page something, unless it is gone. */
export function pushTo<Push extends BridgePush>(
  page: HostPage,
  { member }: Push,
  body: PushBody<Push>,
): void {
  if (!page.isDestroyed()) page.send(channelOf(member), body);
}
