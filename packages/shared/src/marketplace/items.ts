import { z } from "zod";
import { idSchema } from "../runtime/protocol/ids";
import { DigestSchema } from "../values/digest";
import { boundedText, normalisedText, within } from "./size-limits";

// What is published in the marketplace, and what the records of coworkers and trained tasks keep of that. The page
// reads these at its start, and what it asks of the marketplace only there.

export const ListingIdSchema = idSchema("listing_");
export const VersionIdSchema = idSchema("version_");

/** UTC, to the millisecond. */
export const TimestampSchema = z.iso.datetime({ precision: 3 });

export const ItemKindSchema = z.enum(["skill", "coworker"]);
export type ItemKind = z.infer<typeof ItemKindSchema>;

export const MetadataSchema = z.strictObject({
  kind: ItemKindSchema,
  title: normalisedText(200),
  description: normalisedText(4096),
  inputs: normalisedText(4096),
  outputs: normalisedText(4096),
  requirements: normalisedText(4096),
  author: normalisedText(200),
  licence: z.literal("MIT"),
  version_label: normalisedText(64),
  skill: normalisedText(64).nullable(),
  skills: z.array(normalisedText(64)).superRefine(within(63, (skills) => skills.length)),
  /** What the item holds of other people's work. */
  notices: z
    .array(
      z.strictObject({ path: boundedText(256), author: normalisedText(200), licence: normalisedText(128) }),
    )
    .superRefine(within(32, (notices) => notices.length)),
});
export type Metadata = z.infer<typeof MetadataSchema>;

/** The names of the skills among a coworker's files. */
export const skillNames = (paths: readonly string[]): string[] =>
  paths.flatMap((path) => /^skills\/([^/]+)\/SKILL\.md$/.exec(path)?.[1] ?? []).sort();

/** Metadata as it was stored earlier, when it could have a role, which is dropped. */
export const StoredMetadataSchema = MetadataSchema.extend({ role: z.unknown().optional() }).transform(
  ({ role: _, ...metadata }): Metadata => metadata,
);

/** Files in an item's folder, with those that are left out. */
export const ITEM_FILES = 128;

export const ExportSnapshotSchema = z.strictObject({
  /** Below the item's folder. */
  path: z.string(),
  bytes: z.int().nonnegative(),
  sha256: DigestSchema,
});
export type ExportSnapshot = z.infer<typeof ExportSnapshotSchema>;

/** Where a coworker or trained task was published, kept in its record. */
export const PublishedItemSchema = z.strictObject({
  listing_id: ListingIdSchema,
  version: VersionIdSchema,
  submitted_sha256: DigestSchema,
  submitted_at: TimestampSchema,
});

/** A submission whose outcome is not known yet, kept in the item's record. */
export const PublicationIntentSchema = z.strictObject({
  submission_id: z.uuid(),
  listing_id: ListingIdSchema.nullable(),
  metadata: StoredMetadataSchema,
  sha256: DigestSchema,
  files: z.array(ExportSnapshotSchema).max(ITEM_FILES),
  submitted_at: TimestampSchema,
});
export type PublicationIntent = z.infer<typeof PublicationIntentSchema>;
