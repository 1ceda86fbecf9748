import {
  type ListRequest,
  MARKETPLACE_VALUES,
  type MarketplaceAction,
  type MarketplaceRequest,
  type MarketplaceResult,
  marketplaceResultSchema,
  type ReportRequest,
  type Submission,
} from "@mivo/shared/marketplace/contract";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { z } from "zod";

/** Whatever carries requests to the marketplace; the desktop's bridge is one. */
interface MarketplaceChannel {
  readonly marketplace: (payload: MarketplaceRequest) => Promise<unknown>;
}

type Values = typeof MARKETPLACE_VALUES;
type Request<Action extends keyof Values> = Extract<MarketplaceAction, { readonly action: Action }>;
type Reply<Action extends keyof Values> = Promise<MarketplaceResult<z.infer<Values[Action]>>>;

type Paging = Pick<ListRequest, "limit" | "cursor">;
type ConnectorSearch = Omit<Request<"connectors">, "action">;

export type MarketplaceCaller = ReturnType<typeof createMarketplaceCaller>;

/** The marketplace as functions. Each gives a checked reply or a refusal, also when it is cancelled; none throws. */
export function createMarketplaceCaller(channel: MarketplaceChannel) {
  const send = async (payload: MarketplaceRequest) => channel.marketplace(payload);
  const call = async <Action extends keyof Values>(
    request: Request<Action>,
    signal?: AbortSignal,
  ): Reply<Action> => {
    if (signal?.aborted) return { ok: false, error: "cancelled" };
    const request_id = crypto.randomUUID();
    const cancel = () => {
      send({ request_id, cancel: true }).catch((error) =>
        reportHandledError(error, { site: "marketplace.cancel" }),
      );
    };
    signal?.addEventListener("abort", cancel, { once: true });
    const value: z.ZodType = MARKETPLACE_VALUES[request.action];
    let reply: Awaited<Reply<Action>>;
    try {
      reply = marketplaceResultSchema(value).parse(await send({ request_id, request })) as typeof reply;
    } catch (error) {
      reportHandledError(error, { site: "marketplace.reply" });
      reply = { ok: false, error: "invalid_response" };
    } finally {
      signal?.removeEventListener("abort", cancel);
    }
    return signal?.aborted ? { ok: false, error: "cancelled" } : reply;
  };

  const list = (query: ListRequest = {}, signal?: AbortSignal) => call({ action: "list", query }, signal);
  return {
    list,
    search: (q: string, query: ListRequest = {}, signal?: AbortSignal) => list({ ...query, q }, signal),
    detail: (listing_id: string, { limit, cursor }: Paging = {}, signal?: AbortSignal) =>
      call({ action: "detail", listing_id, limit, cursor }, signal),
    version: (listing_id: string, version_id: string, signal?: AbortSignal) =>
      call({ action: "version", listing_id, version_id }, signal),
    download: (listing_id: string, version_id: string, signal?: AbortSignal) =>
      call({ action: "download", listing_id, version_id }, signal),
    status: (submission_id: string, signal?: AbortSignal) =>
      call({ action: "status", submission_id }, signal),
    report: (report: ReportRequest, signal?: AbortSignal) => call({ action: "report", report }, signal),
    submit: (submission: Submission, signal?: AbortSignal) => call({ action: "submit", submission }, signal),
    connectors: (search: ConnectorSearch, signal?: AbortSignal) =>
      call({ action: "connectors", ...search }, signal),
    connectorAvatar: (registry_id: string, signal?: AbortSignal) =>
      call({ action: "connector_avatar", registry_id }, signal),
  };
}
