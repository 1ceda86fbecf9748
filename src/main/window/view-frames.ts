import { randomUUID } from "node:crypto";
import { viewRequests } from "@mivo/shared/bridge/requests/views";
import {
  ViewFrameRegisterSchema,
  type ViewFrameReply,
  type ViewFrameRevoked,
  ViewFrameRevokeSchema,
} from "@mivo/shared/bridge/view-frames";
import { z } from "zod";
import { isAppPageUrl } from "../app/page-url";
import { registerChannel } from "../app/request-channel";
import type { HostChannels, PageFrame } from "../host";

/**
 * The frames in which the page shows views of the Runtime. A frame may show one only when the page has
 * registered it: it carries the id that it got as its name. The owner is the page's id.
 */
export interface ViewFrameRegistry {
  register(owner: number, input: unknown): ViewFrameReply;
  revoke(owner: number, input: unknown): ViewFrameRevoked;
  clear(owner: number): void;
  /** Whether a frame may go to an address, asked for by another frame. */
  allows(owner: number, frame: PageFrame | null, initiator: PageFrame | null, url: string): boolean;
}

const FRAMES_PER_PAGE = 2;
const VIEW_PATH = /^\/views\/[a-f0-9]{64}\/p\/.+\.html$/;

export function createViewFrameRegistry(): ViewFrameRegistry {
  const frames = new Map<string, { readonly owner: number; readonly origin: string }>();
  const ownedBy = (owner: number) => [...frames].filter(([, frame]) => frame.owner === owner);

  return {
    register(owner, input) {
      const request = ViewFrameRegisterSchema.safeParse(input);
      if (!request.success) return { ok: false, error: "invalid" };
      if (ownedBy(owner).length >= FRAMES_PER_PAGE) return { ok: false, error: "refused" };
      const frameId = randomUUID();
      frames.set(frameId, { owner, origin: request.data.origin });
      return { ok: true, frame_id: frameId };
    },
    revoke(owner, input) {
      const frameId = ViewFrameRevokeSchema.safeParse(input).data?.frame_id ?? "";
      if (frames.get(frameId)?.owner === owner) frames.delete(frameId);
      return { ok: true };
    },
    clear(owner) {
      for (const [frameId] of ownedBy(owner)) frames.delete(frameId);
    },
    allows(owner, frame, initiator, url) {
      if (!frame || !initiator || initiator.parent || frame.parent?.id !== initiator.id) return false;
      const registered = frames.get(frame.name);
      if (!isAppPageUrl(initiator.url) || registered?.owner !== owner || !URL.canParse(url)) return false;
      const { origin, pathname, href } = new URL(url);
      // Nothing but origin and path: no credentials, query or fragment.
      return origin === registered.origin && href === origin + pathname && VIEW_PATH.test(pathname);
    },
  };
}

export function registerViewFrameIpc(channels: HostChannels, registry: ViewFrameRegistry): void {
  // The registry itself answers what does not fit.
  registerChannel(channels, viewRequests.registerViewFrame, {
    payload: z.unknown(),
    handle: (input, { page }) => registry.register(page.id, input),
  });
  registerChannel(channels, viewRequests.revokeViewFrame, {
    payload: z.unknown(),
    handle: (input, { page }) => registry.revoke(page.id, input),
  });
}
