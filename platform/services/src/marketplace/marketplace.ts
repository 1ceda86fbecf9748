import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { digestOf } from "@mivo/node/digest";
import { replaceFileSync } from "@mivo/node/replace-file";
import {
  type Listing,
  ListRequestSchema,
  type MarketplaceError,
  marketplaceRequestRefusal,
  type Publication,
  type Report,
  ReportRequestSchema,
  type Submission,
  SubmissionSchema,
  type Version,
} from "@mivo/shared/marketplace/contract";
import { PackageFault } from "@mivo/shared/marketplace/package";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import type { z } from "zod";
import type { Authorize } from "../authorize";
import { Refusal, type Route, type ServiceReply, type ServiceRequest } from "../http";
import { readSaved } from "../saved-file";
import { inspectPackage, packItem } from "./package";
import { SAMPLES, type Sample } from "./samples";

const PAGE_ITEMS = 20;
const HOUR_MS = 3_600_000;
const REPORTS_PER_HOUR = 10;

/** A published version with its archive in Base64. */
interface StoredVersion {
  readonly version: Version;
  readonly archive: string;
}

interface Stored {
  readonly listings: Record<string, Listing>;
  /** The newest first. */
  readonly versions: Record<string, readonly StoredVersion[]>;
  readonly publications: Record<string, Publication>;
  readonly reports: Record<string, Report & { readonly by: string; readonly reason: string }>;
}

interface MarketplaceOptions {
  /** Keeps what people publish over a restart. */
  readonly folder: string | undefined;
  readonly authorize: Authorize;
  readonly now?: () => number;
}

type Details = Omit<MarketplaceError, "ok" | "error">;

function refuse(status: number, error: MarketplaceError["error"], details?: Details): never {
  throw new Refusal(status, error, undefined, details);
}

function parse<Value>(schema: z.ZodType<Value>, value: unknown): Value {
  const { data, error } = schema.safeParse(value);
  if (!error) return data;
  const { ok: _, error: code, ...details } = marketplaceRequestRefusal(error);
  return refuse(code === "value_too_large" ? 413 : 400, code, details);
}

/** What people publish for each other: coworkers and trained tasks, with all their versions. */
export function createMarketplace({ folder, authorize, now = Date.now }: MarketplaceOptions) {
  const file = folder && join(folder, "marketplace.json");
  const stored = readStored(file);
  const time = () => new Date(now()).toISOString();
  const save = () => {
    if (!folder || !file) return;
    mkdirSync(folder, { recursive: true });
    replaceFileSync(file, JSON.stringify(stored), { mode: 0o600 });
  };

  const findListing = (id = ""): Listing => stored.listings[id] ?? refuse(404, "not_found");
  const versionsOf = ({ listing_id }: Listing) => stored.versions[listing_id] ?? [];
  const requirePublished = (listing: Listing) => {
    const { listing_id } = listing;
    return listing.state === "published" ? listing : refuse(410, "withdrawn", { listing_id });
  };
  /** What an address names: a listing that is still offered, and one of its versions. */
  const findVersion = ({ url }: ServiceRequest) => {
    const [, , , listingId, , versionId] = url.pathname.split("/");
    const listing = requirePublished(findListing(listingId));
    const found = versionsOf(listing).find(({ version }) => version.version_id === versionId);
    return { listing, ...(found ?? refuse(404, "not_found")) };
  };

  /** One page of a list. The cursor is the number of entries before it. */
  function page<Entry>(entries: readonly Entry[], { searchParams }: URL) {
    const { limit, cursor, q, kind } = Object.fromEntries(searchParams);
    const query = parse(ListRequestSchema, { limit: limit && Number(limit), cursor, q, kind });
    const start = Number(query.cursor ?? 0);
    if (!Number.isSafeInteger(start) || start < 0) refuse(400, "invalid_params");
    const end = start + (query.limit ?? PAGE_ITEMS);
    return { entries: entries.slice(start, end), next_cursor: end < entries.length ? String(end) : null };
  }

  function list({ url }: ServiceRequest): ServiceReply {
    const words = (url.searchParams.get("q") ?? "").normalize("NFC").toLowerCase().split(/\s+/);
    const kind = url.searchParams.get("kind");
    const found = Object.values(stored.listings)
      .filter((listing) => listing.state === "published" && (!kind || listing.kind === kind))
      .flatMap((listing) =>
        versionsOf(listing)
          .slice(0, 1)
          .map(({ version }) => ({ listing, version })),
      )
      .filter(({ version: { metadata } }) => {
        const { title, description, author, skills } = metadata;
        const text = [title, description, author, ...skills].join(" ").toLowerCase();
        return words.every((word) => text.includes(word));
      })
      .sort((one, other) => other.listing.updated_at.localeCompare(one.listing.updated_at));
    const { entries: items, next_cursor } = page(found, url);
    return { body: { items, next_cursor } };
  }

  function publish(submission: Submission, publisher_id: string): Publication {
    const { submission_id, metadata, archive_base64, sha256 } = submission;
    const request_sha256 = digestOf(JSON.stringify(submission));
    const earlier = stored.publications[submission_id];
    if (earlier) return earlier.request_sha256 === request_sha256 ? earlier : refuse(409, "conflict");
    const known = submission.listing_id === null ? null : findListing(submission.listing_id);
    if (known && known.publisher_id !== publisher_id) refuse(403, "forbidden");
    if (known) requirePublished(known);
    if (known && known.kind !== metadata.kind) refuse(409, "invalid_state");

    const created_at = time();
    const listing_id = known?.listing_id ?? `listing_${newUuidV7(now())}`;
    const version_id = `version_${newUuidV7(now())}`;
    const publication = {
      submission_id,
      publisher_id,
      request_sha256,
      listing_id,
      version_id,
      created_at,
      updated_at: created_at,
    };
    const archive = Buffer.from(archive_base64, "base64");
    let outcome: Pick<Publication, "state" | "failure"> = { state: "published", failure: null };
    try {
      if (digestOf(archive) !== sha256)
        throw new PackageFault("package_content", "The archive has another digest");
      const facts = inspectPackage(archive, metadata.kind);
      const versions = stored.versions[listing_id] ?? [];
      const version: Version = {
        contract_version: 1,
        listing_id,
        version_id,
        ordinal: versions.length + 1,
        state: "published",
        metadata,
        ...facts,
        created_at,
      };
      stored.versions[listing_id] = [{ version, archive: archive_base64 }, ...versions];
      stored.listings[listing_id] = {
        listing_id,
        publisher_id,
        kind: metadata.kind,
        state: "published",
        latest_version_id: version_id,
        created_at: known?.created_at ?? created_at,
        updated_at: created_at,
      };
    } catch (error) {
      if (!(error instanceof PackageFault)) throw error;
      outcome = { state: "failed", failure: { code: error.reason, reason: error.message } };
    }
    const finished = { ...publication, ...outcome };
    stored.publications[submission_id] = finished;
    save();
    return finished;
  }

  function report(request: unknown, by: string): Report {
    const { report_key, listing_id, reason } = parse(ReportRequestSchema, request);
    const toReport = ({ report_id, state, created_at }: Report) => ({ report_id, state, created_at });
    const key = `${by} ${report_key}`;
    const earlier = stored.reports[key];
    if (earlier) return toReport(earlier);
    findListing(listing_id);
    const recent = Object.values(stored.reports).filter(
      (other) => other.by === by && Date.parse(other.created_at) > now() - HOUR_MS,
    );
    if (recent.length >= REPORTS_PER_HOUR) refuse(429, "rate_limited");
    const made = { report_id: `report_${newUuidV7(now())}`, state: "open", created_at: time() } as const;
    stored.reports[key] = { ...made, by, reason };
    save();
    return toReport(made);
  }

  const route = (
    method: Route["method"],
    path: Route["path"],
    handle: (request: ServiceRequest, userId: string) => ServiceReply | Promise<ServiceReply>,
  ): Route => ({
    method,
    path,
    handle: async (request) => handle(request, (await authorize(request)).id),
  });

  const routes: readonly Route[] = [
    route("GET", "/marketplace/listings", list),
    route("GET", /^\/marketplace\/listings\/[^/]+$/, ({ url }) => {
      const listing = requirePublished(findListing(url.pathname.split("/")[3]));
      const { entries, next_cursor } = page(versionsOf(listing), url);
      return { body: { listing, versions: entries.map(({ version }) => version), next_cursor } };
    }),
    route("GET", /^\/marketplace\/listings\/[^/]+\/versions\/[^/]+$/, (request) => {
      const { listing, version } = findVersion(request);
      return { body: { listing, version } };
    }),
    route("GET", /^\/marketplace\/listings\/[^/]+\/versions\/[^/]+\/package$/, (request) => ({
      body: Buffer.from(findVersion(request).archive, "base64"),
      headers: { "content-type": "application/gzip" },
    })),
    route("POST", "/marketplace/publications", async (request, userId) => ({
      body: publish(parse(SubmissionSchema, await request.json()), userId),
    })),
    route("GET", /^\/marketplace\/publications\/[^/]+$/, ({ url }, userId) => {
      const publication = stored.publications[url.pathname.split("/")[3] ?? ""];
      // Whether someone else published something is nobody's business.
      if (publication?.publisher_id !== userId) refuse(404, "not_found");
      return { body: publication };
    }),
    route("POST", "/marketplace/reports", async (request, userId) => ({
      body: report(await request.json(), userId),
    })),
  ];

  return {
    routes,
    /** Takes a listing off the market, as its publisher or an operator does. */
    withdraw(listing_id: string) {
      stored.listings[listing_id] = { ...findListing(listing_id), state: "withdrawn", updated_at: time() };
      save();
    },
  };
}

function readStored(file: string | undefined): Stored {
  const samples = SAMPLES.map(readSample);
  const fresh: Stored = {
    listings: Object.fromEntries(samples.map(({ listing }) => [listing.listing_id, listing])),
    versions: Object.fromEntries(samples.map(({ listing, stored }) => [listing.listing_id, [stored]])),
    publications: {},
    reports: {},
  };
  const saved = file && readSaved<Stored>(file);
  if (!saved) return fresh;
  return {
    ...saved,
    listings: { ...fresh.listings, ...saved.listings },
    versions: { ...fresh.versions, ...saved.versions },
  };
}

function readSample({ id, publishedAt: created_at, metadata, files }: Sample) {
  const uuid = `${newUuidV7(Date.parse(created_at)).slice(0, 15)}000-${id}`;
  const [listing_id, version_id] = [`listing_${uuid}`, `version_${uuid}`];
  const archive = packItem(files);
  const listing: Listing = {
    listing_id,
    publisher_id: "mivo",
    kind: metadata.kind,
    state: "published",
    latest_version_id: version_id,
    created_at,
    updated_at: created_at,
  };
  const version: Version = {
    contract_version: 1,
    listing_id,
    version_id,
    ordinal: 1,
    state: "published",
    metadata,
    created_at,
    ...inspectPackage(archive, metadata.kind),
  };
  return { listing, stored: { version, archive: archive.toString("base64") } };
}
