/*
 * Sends the page's marketplace and connector directory requests to the service and turns each
 * outcome into a result value. A payload is validated, then run under an abort controller kept by
 * request id, which a cancel payload, a reset or a timer can abort. The exchange passes through
 * token, fetch, body, decode and schema, and notes its stage in a shared progress object, from
 * which a failure report tells how far it came. Errors thrown on the way become replies in a
 * single catch.
 */
import { marketplaceRequests } from "@mivo/shared/bridge/requests/marketplace";
import {
  ARCHIVE_BYTES,
  MARKETPLACE_VALUES,
  type MarketplaceAction,
  MarketplaceErrorSchema,
  MarketplaceRequestSchema,
  type MarketplaceResult,
  marketplaceRequestRefusal,
} from "@mivo/shared/marketplace/contract";
import type { MarketplaceFailure } from "@mivo/shared/report/contract";
import { untilAborted } from "@mivo/shared/values/until-aborted";
import { z } from "zod";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import { MarketplaceRefusal, readBoundedBody } from "./bounded-body";
import { decodeStrictJson } from "./strict-json";

export const MARKETPLACE_REPLY_BYTES = 256 * 1024;
export const CONNECTOR_DIRECTORY_REPLY_BYTES = 2 * 1024 * 1024;
export const MARKETPLACE_TRANSFER_MS = 30_000;
export const MARKETPLACE_REQUEST_MS = 5000;

type ActionName = MarketplaceAction["action"];

/**
 * Actions listed here run under the limit of 30,000 ms, the others under 5,000 ms.
 */
const TRANSFERS: readonly ActionName[] = ["submit", "download", "report"];
/**
 * Replies to these may reach 2,097,152 bytes; others may reach 262,144, except a downloaded
 * archive, which has a cap of its own.
 */
const DIRECTORY_ACTIONS: readonly ActionName[] = ["connectors", "connector_avatar"];

interface MarketplaceClientOptions {
  /** Origin of the service. */
  readonly base: string;
  readonly fetch: (url: URL, init: RequestInit) => Promise<Response>;
  /** The account's token, or null while nobody is signed in. */
  readonly token: () => Promise<string | null>;
  /** Whether this client may publish. */
  readonly submission: boolean;
  readonly report: (error: unknown, detail?: MarketplaceFailure) => void;
}

export interface MarketplaceClient {
  /** Answers whatever the page sends; never fails. */
  request(payload: unknown): Promise<MarketplaceResult<unknown>>;
  /** Cancels everything that is under way. */
  reset(): void;
}

/** Where a request is, for the report of one that fails. */
interface Progress {
  stage: MarketplaceFailure["failure_stage"];
  httpStatus?: number;
}

/**
 * Compared by identity in run, to tell a timeout from a cancel, whose abort() leaves the default
 * reason.
 */
const TIMED_OUT = Symbol("timed out");

export function createMarketplaceClient(options: MarketplaceClientOptions): MarketplaceClient {
  // Keyed by the id that came with the payload. An entry lasts until its run has settled; after
  // that the id can be used again.
  const underWay = new Map<string, AbortController>();

  const run = async (id: string, request: MarketplaceAction): Promise<MarketplaceResult<unknown>> => {
    const controller = new AbortController();
    const { signal } = controller;
    // No await comes between the has check in request and this line, so two payloads with one id
    // cannot both get here.
    underWay.set(id, controller);
    const limit = TRANSFERS.includes(request.action) ? MARKETPLACE_TRANSFER_MS : MARKETPLACE_REQUEST_MS;
    const timer = setTimeout(() => controller.abort(TIMED_OUT), limit);

    const progress: Progress = { stage: "token" };
    // Trouble with clearing up is told only after what the request itself has to tell.
    let held: Error[] | undefined = [];
    // Errors wait in held while the request runs. Once the finally below has set it to undefined,
    // a late one goes straight to the report.
    const reportLater = (error: Error) => {
      if (held) held.push(error);
      else options.report(error);
    };
    const reportFailure = (error: Error, kind: MarketplaceFailure["failure_kind"]) =>
      options.report(error, {
        marketplace_action: request.action,
        failure_stage: progress.stage,
        failure_kind: kind,
        ...(progress.httpStatus !== undefined && { http_status: progress.httpStatus }),
      });

    try {
      const reply = await untilAborted(exchange(options, request, signal, progress, reportLater), signal);
      // A reply that comes although the signal has aborted is dropped; the throw leads to the
      // cancelled or timeout answer below.
      if (reply && !signal.aborted) return reply;
      throw signal.reason;
    } catch (error) {
      // Asked before the type of the error, because an abort can surface as different errors, such
      // as a rejected fetch. A cancel is not reported, a timeout is.
      if (signal.aborted) {
        if (signal.reason !== TIMED_OUT) return { ok: false, error: "cancelled" };
        reportFailure(new Error("Marketplace request timeout"), "timeout");
        return { ok: false, error: "timeout" };
      }
      if (error instanceof MarketplaceRefusal) {
        // Other refusals, such as unauthorized or value_too_large, are answered without a report.
        if (error.reply.error === "invalid_response") reportFailure(failed(error), "invalid_response");
        return error.reply;
      }
      // Malformed JSON throws a SyntaxError and an answer of the wrong shape a ZodError. What else
      // fails, such as the connection, is answered as unavailable.
      const isInvalid = error instanceof SyntaxError || error instanceof z.ZodError;
      reportFailure(failed(error), isInvalid ? "invalid_response" : "exception");
      return { ok: false, error: isInvalid ? "invalid_response" : "unavailable" };
    } finally {
      clearTimeout(timer);
      underWay.delete(id);
      for (const error of held) options.report(error);
      held = undefined;
    }
  };

  return {
    async request(payload) {
      const { data, error } = MarketplaceRequestSchema.safeParse(payload);
      if (error) return marketplaceRequestRefusal(error);
      const { request_id: id } = data;
      if ("cancel" in data) {
        // Removing the entry is left to the finally of run. An id that is unknown or already
        // settled gets the same answer.
        underWay.get(id)?.abort();
        return { ok: true, value: { cancelled: true } };
      }
      // A second run under this id would replace the first one's controller, and the first could
      // no longer be cancelled.
      if (underWay.has(id)) return { ok: false, error: "conflict" };
      if (data.request.action === "submit" && !options.submission) return { ok: false, error: "forbidden" };
      return run(id, data.request);
    },
    reset() {
      for (const controller of underWay.values()) controller.abort();
    },
  };
}

const failed = (cause: unknown) => new Error("Marketplace request failed", { cause });

async function exchange(
  options: MarketplaceClientOptions,
  request: MarketplaceAction,
  signal: AbortSignal,
  progress: Progress,
  reportLater: (error: Error) => void,
): Promise<MarketplaceResult<unknown>> {
  const token = await options.token();
  if (token === null) throw new MarketplaceRefusal("unauthorized");
  // The token may have taken a while; a request aborted meanwhile stops before anything is sent.
  signal.throwIfAborted();

  progress.stage = "fetch";
  const { path, body } = marketplaceRequestPath(request);
  // A host's own fetch may keep answers; Node's types do not know of that.
  const init: RequestInit & { readonly cache: "no-store" } = {
    method: body === undefined ? "GET" : "POST",
    headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
    ...(body !== undefined && { body: JSON.stringify(body) }),
    redirect: "error",
    credentials: "omit",
    cache: "no-store",
    signal,
  };
  // The paths begin with a slash, so they replace any path in base and only its origin counts.
  const response = await options.fetch(new URL(path, options.base), init);
  const { status, ok } = response;
  if (status >= 100 && status <= 599) progress.httpStatus = status;

  progress.stage = "body";
  // A download that the service refuses is read as JSON under the ordinary cap, like an error of
  // another action.
  const isArchive = request.action === "download" && ok;
  const bytes = await readBoundedBody(response, replyCap(request.action, isArchive), signal, reportLater);

  progress.stage = "decode";
  if (isArchive) {
    const content_type = response.headers.get("content-type");
    // The whole header has to match, so a type followed by parameters is refused too.
    if (content_type !== "application/gzip") throw new MarketplaceRefusal("invalid_response");
    return { ok: true, value: { bytes, filename: `${request.version_id}.tar.gz`, content_type } };
  }
  const answer = decodeStrictJson(bytes);

  progress.stage = "schema";
  return ok
    ? { ok: true, value: MARKETPLACE_VALUES[request.action].parse(answer) }
    : { ok: false, ...ServiceErrorSchema.parse(answer) };
}

/**
 * The service need not send ok; exchange sets it to false itself.
 */
const ServiceErrorSchema = MarketplaceErrorSchema.omit({ ok: true });

function replyCap(action: ActionName, isArchive: boolean): number {
  if (isArchive) return ARCHIVE_BYTES;
  return DIRECTORY_ACTIONS.includes(action) ? CONNECTOR_DIRECTORY_REPLY_BYTES : MARKETPLACE_REPLY_BYTES;
}

/** Where a request goes, and what it carries. */
export function marketplaceRequestPath(request: MarketplaceAction): {
  readonly path: string;
  readonly body?: unknown;
} {
  switch (request.action) {
    case "list": {
      const { limit, cursor, q, kind } = request.query;
      return { path: `/marketplace/listings?${form({ limit, cursor, q, kind })}` };
    }
    case "detail": {
      const { listing_id, limit, cursor } = request;
      return { path: `/marketplace/listings/${listing_id}?${form({ limit, cursor })}` };
    }
    case "version":
      return { path: `/marketplace/listings/${request.listing_id}/versions/${request.version_id}` };
    case "download":
      return { path: `/marketplace/listings/${request.listing_id}/versions/${request.version_id}/package` };
    case "status":
      return { path: `/marketplace/publications/${request.submission_id}` };
    case "submit":
      return { path: "/marketplace/publications", body: request.submission };
    case "report":
      return { path: "/marketplace/reports", body: request.report };
    case "connectors": {
      const { query, cursor, local } = request;
      // An empty query is left out like a missing one, and local: true is sent as local=1.
      return { path: `/connectors/directory?${form({ q: query || undefined, cursor, local: local && 1 })}` };
    }
    case "connector_avatar":
      return { path: `/connectors/directory/avatar?${form({ id: request.registry_id })}` };
  }
}

/** Form parameters; what is not given is left out. */
function form(fields: Readonly<Record<string, string | number | undefined>>): string {
  // Takes care of the escaping: "a b" becomes a+b, and "a/b" becomes a%2Fb.
  const given = new URLSearchParams();
  for (const [name, value] of Object.entries(fields))
    if (value !== undefined) given.append(name, String(value));
  return given.toString();
}

export function registerMarketplaceIpc(channels: HostChannels, client: MarketplaceClient): void {
  // The payload goes through as unknown because client.request validates it and answers a
  // malformed one with a refusal. That method does not use this, so it can be handed over on its
  // own.
  registerChannel(channels, marketplaceRequests.marketplace, {
    payload: z.unknown(),
    handle: client.request,
  });
}
