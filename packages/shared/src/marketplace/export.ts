import { z } from "zod";
import { marketplaceResultSchema, PublicationSchema, SubmissionSchema } from "./contract";
import {
  ExportSnapshotSchema,
  ITEM_FILES,
  ItemKindSchema,
  ListingIdSchema,
  MetadataSchema,
  PublishedItemSchema,
  VersionIdSchema,
} from "./items";

// Publishing a coworker or trained task. The Runtime holds its files and prepares the archive; whenever it
// needs the marketplace, the main process makes that one request for it. All objects here are strict.

/** Files in a published version. */
const PUBLISHED_FILES = 127;

export const ExportItemSchema = z.strictObject({
  kind: ItemKindSchema,
  /** The record's id. */
  id: z.string().min(1).max(256),
});
export type ExportItem = z.infer<typeof ExportItemSchema>;

export const ExportFileSchema = ExportSnapshotSchema.extend({
  /** null for a file that is not text. */
  text: z.string().nullable(),
});
export type ExportFile = z.infer<typeof ExportFileSchema>;

const item = ExportItemSchema;

export const ExportRequestSchema = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("preview"), item }),
  z.strictObject({
    action: z.literal("prepare"),
    item,
    /** The paths that the person chose. */
    files: z.array(z.string()).min(1).max(PUBLISHED_FILES),
    /** The chosen files as the person saw them. */
    expected: z.array(ExportSnapshotSchema).max(PUBLISHED_FILES),
    metadata: MetadataSchema,
  }),
  z.strictObject({
    action: z.literal("submit"),
    item,
    preview_id: z.uuid(),
    consent: z.literal(true),
  }),
  /** Looks again at a submission that was left in progress. */
  z.strictObject({ action: z.literal("recover"), item }),
]);
export type ExportRequest = z.infer<typeof ExportRequestSchema>;

const files = z.array(ExportFileSchema).max(ITEM_FILES);

export const ExportReplySchema = z.discriminatedUnion("state", [
  z.strictObject({
    state: z.literal("selection"),
    files,
    metadata: MetadataSchema,
    published: PublishedItemSchema.nullable(),
  }),
  z.strictObject({ state: z.literal("ready"), preview_id: z.uuid(), files, metadata: MetadataSchema }),
  z.strictObject({
    state: z.literal("published"),
    listing_id: ListingIdSchema,
    version: VersionIdSchema,
  }),
  /** A submission is under way. */
  z.strictObject({ state: z.literal("pending") }),
  /** Another request for the item is running. */
  z.strictObject({ state: z.literal("busy") }),
  /** The item's files are no longer those that were shown. */
  z.strictObject({ state: z.literal("changed") }),
  z.strictObject({ state: z.literal("failed"), error: z.string(), file: z.string().optional() }),
]);
export type ExportReply = z.infer<typeof ExportReplySchema>;

/** The signed-in person. */
export const MarketplacePublisherSchema = z.strictObject({
  organization_id: z.string().min(1).max(256),
  user_id: z.string().min(1).max(256),
});
export type MarketplacePublisher = z.infer<typeof MarketplacePublisherSchema>;

/** The one marketplace request that the Runtime asks for. */
export const PlatformRequestSchema = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("status"), submission_id: z.uuid() }),
  z.strictObject({ action: z.literal("submit"), submission: SubmissionSchema }),
]);
export type PlatformRequest = z.infer<typeof PlatformRequestSchema>;

export const PlatformReplySchema = marketplaceResultSchema(PublicationSchema);
export type PlatformReply = z.infer<typeof PlatformReplySchema>;

/** What the Runtime tool `marketplace_publication` takes. */
export const PublicationToolInputSchema = z.strictObject({
  owner: MarketplacePublisherSchema,
  /** Changes when the main process starts anew or another person signs in. */
  host_epoch: z.uuid(),
  request: z.discriminatedUnion("action", [
    ...ExportRequestSchema.options,
    z.strictObject({ action: z.literal("observe"), exchange_id: z.uuid(), reply: PlatformReplySchema }),
  ]),
});
export type PublicationToolInput = z.infer<typeof PublicationToolInputSchema>;

/** What the tool answers: the reply for the page, or a request to make first. */
export const PublicationToolResultSchema = z.discriminatedUnion("state", [
  ...ExportReplySchema.options,
  z.strictObject({ state: z.literal("platform"), exchange_id: z.uuid(), request: PlatformRequestSchema }),
]);
export type PublicationToolResult = z.infer<typeof PublicationToolResultSchema>;
