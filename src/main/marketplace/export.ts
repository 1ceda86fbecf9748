/*
 * Carries out publication flows by relaying between the Runtime's publication tool and the
 * marketplace. A request is validated and tied to the current publisher, then the tool is called;
 * when it answers with a platform request, that goes to the marketplace and the reply feeds the
 * next tool call. A map keeps a second flow away from an item that already has one. A random
 * epoch, replaced on reset, lets flows begun earlier end as cancelled.
 */
import { randomUUID } from "node:crypto";
import { marketplaceRequests } from "@mivo/shared/bridge/requests/marketplace";
import {
  type ExportReply,
  type ExportRequest,
  ExportRequestSchema,
  type MarketplacePublisher,
  type PlatformReply,
  PlatformReplySchema,
  type PlatformRequest,
  type PublicationToolInput,
  type PublicationToolResult,
} from "@mivo/shared/marketplace/export";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { marketplaceTools } from "@mivo/shared/runtime/protocol/tools/marketplace";
import { z } from "zod";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import { reportMainError } from "../process/errors";
import type { MarketplaceClient } from "./client";

const TOOL_TIMEOUT_MS = 30_000;
/** The first call and one after each of at most two requests to the marketplace. */
const MAX_TOOL_CALLS = 3;

interface MarketplaceExportOptions {
  readonly owner: () => Promise<MarketplacePublisher | null> | MarketplacePublisher | null;
  readonly tools: RuntimeCaller;
  readonly marketplace: MarketplaceClient["request"];
}

interface MarketplaceExport {
  request(payload: unknown): Promise<ExportReply>;
  /** Ends everything under way, for another account. */
  reset(): void;
}

const failure = (error: string): ExportReply => ({ state: "failed", error });

/** Stands for a flow whose account is no longer the selected one. */
class Overtaken extends Error {}

/** Publishes coworkers and trained tasks: the Runtime decides, and this process talks to the marketplace for it. */
export function runMarketplaceExport({
  owner,
  tools,
  marketplace,
}: MarketplaceExportOptions): MarketplaceExport {
  // Goes into the key of each flow and into what the Runtime is told about the caller. After a
  // change, an old entry in flows cannot block a new flow for the same item.
  let hostEpoch = randomUUID();
  /** What the running flow of an item answers to others. */
  const flows = new Map<string, "pending" | "busy">();

  const ask = async (input: PublicationToolInput): Promise<PublicationToolResult> => {
    const options = { timeout: TOOL_TIMEOUT_MS, deferRefusalReport: true };
    const answer = await tools.call(marketplaceTools.marketplace_publication, input, options);
    if (!answer.ok) throw answer.cause;
    return answer.data.result;
  };

  const askMarketplace = async (request: PlatformRequest): Promise<PlatformReply> => {
    // Each request gets a new id, since the client answers conflict for one that is still under
    // way.
    const reply = PlatformReplySchema.safeParse(await marketplace({ request_id: randomUUID(), request }));
    return reply.data ?? { ok: false, error: "invalid_response" };
  };

  const publish = async (
    publisher: MarketplacePublisher,
    request: ExportRequest,
    epoch: typeof hostEpoch,
    onPlatform: () => void,
  ): Promise<ExportReply> => {
    // Results of both kinds of step pass through here, so one that arrives after a reset is not
    // used for a further call.
    const current = async <T>(step: Promise<T>): Promise<T> => {
      const result = await step;
      if (epoch !== hostEpoch) throw new Overtaken();
      return result;
    };
    const { user_id, organization_id } = publisher;
    const caller = { owner: { user_id, organization_id }, host_epoch: epoch };
    let next: PublicationToolInput["request"] = request;
    for (let calls = 0; calls < MAX_TOOL_CALLS; calls++) {
      const result: PublicationToolResult = await current(ask({ ...caller, request: next }));
      if (result.state !== "platform") return result;
      // With a limit of 3, requests go out after calls 0 and 1. A platform answer to call 2 ends
      // the flow, since no call is left to bring the reply back.
      if (calls === MAX_TOOL_CALLS - 1) break;
      onPlatform();
      const reply: PlatformReply = await current(askMarketplace(result.request));
      next = { action: "observe", exchange_id: result.exchange_id, reply };
    }
    return failure("invalid_response");
  };

  return {
    async request(payload) {
      const { data: request, error } = ExportRequestSchema.safeParse(payload);
      if (error) {
        reportMainError(error, { site: "main.marketplace.export.request" });
        return failure("invalid_params");
      }
      const epoch = hostEpoch;
      const key = JSON.stringify([epoch, request.item.kind, request.item.id]);
      let ownsFlow = false;
      try {
        const publisher = await owner();
        if (epoch !== hostEpoch) return failure("cancelled");
        if (!publisher) return failure("unauthorized");
        // No await lies between this look-up and the set below, so two requests for one item
        // cannot both pass.
        const running = flows.get(key);
        if (running) return { state: running };
        ownsFlow = true;
        flows.set(key, request.action === "submit" ? "pending" : "busy");
        return await publish(publisher, request, epoch, () => flows.set(key, "pending"));
      } catch (error) {
        // Covers Overtaken as well as a step that failed after the reset; neither is reported.
        if (epoch !== hostEpoch) return failure("cancelled");
        reportMainError(error, { site: "main.marketplace.export" });
        return failure("unavailable");
      } finally {
        // A request that was answered with the state of a running flow also comes through here and
        // must leave that flow's entry alone.
        if (ownsFlow) flows.delete(key);
      }
    },
    reset() {
      hostEpoch = randomUUID();
    },
  };
}

export function registerMarketplaceExportIpc(channels: HostChannels, flow: MarketplaceExport): void {
  registerChannel(channels, marketplaceRequests.marketplaceExport, {
    payload: z.unknown(),
    handle: flow.request,
  });
}
