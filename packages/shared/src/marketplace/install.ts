import { z } from "zod";
import { DigestSchema } from "../values/digest";
import { JsonValueSchema } from "../values/json";
import { ListingIdSchema, MetadataSchema, VersionIdSchema } from "./items";

// Installing a version: the page plans which records a copy needs, the Runtime writes them together with the files.

const place = {
  /** What a copy consists of: itself, the tasks it brings, and where each came from. */
  collection: z.enum(["coworkers", "trained_tasks", "marketplace_sources"]),
  id: z.string().min(1),
};
const guarded = { ...place, if_version: z.int().nonnegative() };

export const MarketplaceInstallPlanSchema = z.strictObject({
  action: z.literal("install"),
  contract_version: z.literal(1),
  operation_id: z.uuid(),
  /** The folder that the archive's files go to, below the Runtime's. */
  destination: z.string(),
  /** Of the archive. */
  sha256: DigestSchema,
  /** Records that must still have their version. */
  guards: z.array(z.strictObject(guarded)),
  /** Records to write. */
  records: z.array(z.strictObject({ ...guarded, value: JsonValueSchema })).min(1),
  /** Files beside those of the archive. */
  extra_files: z.array(
    z.strictObject({
      path: z.string(),
      bytes: z.int().nonnegative(),
      sha256: DigestSchema,
      base64: z.base64(),
    }),
  ),
});
export type MarketplaceInstallPlan = z.infer<typeof MarketplaceInstallPlanSchema>;

export const MarketplaceInstallStatusSchema = z.object({
  state: z.enum(["pending", "committed", "rolled_back", "repair_required"]),
  /** What the install wrote. */
  records: z.array(z.object({ collection: z.string(), id: z.string() })),
  /** "name_conflict": the folder exists; "cas": a record had another version. */
  failure: z.object({ reason: z.string() }).nullable(),
});
export type MarketplaceInstallStatus = z.infer<typeof MarketplaceInstallStatusSchema>;

const owner = { organization_id: z.string().min(1), user_id: z.string().min(1) };
const origin = { listing_id: ListingIdSchema, version_id: VersionIdSchema };

/** What a person asked to install: the plan, and whose copy of which version it makes. */
export const MarketplaceInstallRecordSchema = z.strictObject({
  version: z.literal(1),
  ...owner,
  ...origin,
  coworker_id: z.string(),
  /** Null where a whole coworker is installed. */
  task_id: z.string().nullable(),
  plan: MarketplaceInstallPlanSchema,
});
export type MarketplaceInstallRecord = z.infer<typeof MarketplaceInstallRecordSchema>;

/** Where a copy came from, kept under the id of the coworker or task. */
export const MarketplaceSourceRecordSchema = z.strictObject({
  version: z.literal(1),
  ...owner,
  ...origin,
  sha256: DigestSchema,
  author: MetadataSchema.shape.author,
  licence: MetadataSchema.shape.licence,
  notices: MetadataSchema.shape.notices,
  installed_at: z.iso.datetime(),
  operation_id: z.uuid(),
  destination: z.string(),
});
export type MarketplaceSourceRecord = z.infer<typeof MarketplaceSourceRecordSchema>;

/** A task that came with its coworker, whose record says from where. */
export const MarketplaceSourceRefSchema = z.strictObject({
  version: z.literal(1),
  ...owner,
  source_id: z.string().min(1),
});
export type MarketplaceSourceRef = z.infer<typeof MarketplaceSourceRefSchema>;
