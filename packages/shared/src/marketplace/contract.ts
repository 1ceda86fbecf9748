/*
 * Checks marketplace messages at run time with Zod schemas and infers their types from these, so
 * that a shape and its type change together. A call comes as a MarketplaceRequestSchema, where the
 * action selects a member of MarketplaceActionSchema. The same action is the key in
 * MARKETPLACE_VALUES to the schema of its answer, which marketplaceResultSchema joins with the
 * error shape. When a request does not parse, marketplaceRequestRefusal turns the Zod error into
 * such an error. ARCHIVE_BYTES bounds both the archive in a submission and the archive size that a
 * version states.
 */
import { z } from "zod";
import {
  CONNECTOR_REGISTRY_QUERY_LIMIT,
  RegistryAvatarSchema,
  RegistryIdSchema,
  RegistryPageSchema,
} from "../connectors/registry";
import { idSchema } from "../runtime/protocol/ids";
import { BytesSchema } from "../values/bytes";
import { DigestSchema } from "../values/digest";
import {
  ItemKindSchema,
  ListingIdSchema,
  MetadataSchema,
  StoredMetadataSchema,
  TimestampSchema,
  VersionIdSchema,
} from "./items";
import { boundedText, normalisedText, sizeExcessOf, within } from "./size-limits";

// The marketplace, where people publish coworkers and trained tasks as listings with numbered versions:
// what the page asks of the main process, and what the marketplace service answers. All objects here are
// strict.

/** The largest archive, compressed, in bytes. */
export const ARCHIVE_BYTES = 4 * 1024 * 1024;
/** The largest version and the largest file in it, uncompressed, and how many files it may have. */
export const VERSION_BYTES = 16 * 1024 * 1024;
export const FILE_BYTES = 1024 * 1024;
/**
 * The export schemas have their own constant of 127 for the files a person may choose. Raising
 * only that one would let 128 files be chosen, while a manifest that lists 128 is still refused
 * here.
 */
export const VERSION_FILES = 127;
/**
 * Bounds the limit a request may ask for as well as the items in one answer, so a limit of 51 is
 * refused.
 */
const LIST_ITEMS = 50;

const ReportIdSchema = idSchema("report_");

/**
 * z.uuid() alone also takes capitals. The pattern leaves one spelling for each id, so ids can be
 * compared as plain strings.
 */
const LowerCaseUuid = z.uuid().regex(/^[0-9a-f-]+$/);
const ContractVersion = z.literal(1);
/**
 * One or more printable ASCII characters, from the space to the tilde. An empty cursor is refused;
 * the end of a list is a next_cursor of null.
 */
const Cursor = boundedText(2048).regex(/^[ -~]+$/);
const PublisherId = boundedText(256);

const PublicationState = z.enum(["published", "withdrawn"]);

export const ListingSchema = z.strictObject({
  listing_id: ListingIdSchema,
  publisher_id: PublisherId,
  kind: ItemKindSchema,
  state: PublicationState,
  latest_version_id: VersionIdSchema.nullable(),
  created_at: TimestampSchema,
  updated_at: TimestampSchema,
});
export type Listing = z.infer<typeof ListingSchema>;

export const VersionSchema = z.strictObject({
  contract_version: ContractVersion,
  listing_id: ListingIdSchema,
  version_id: VersionIdSchema,
  ordinal: z.int().positive(),
  state: PublicationState,
  metadata: StoredMetadataSchema,
  /** Of the archive. */
  sha256: DigestSchema,
  archive_bytes: z.int().min(1).max(ARCHIVE_BYTES),
  uncompressed_bytes: z.int().min(1).max(VERSION_BYTES),
  manifest: z.strictObject({
    contract_version: ContractVersion,
    files: z
      .array(
        z.strictObject({
          path: boundedText(256),
          bytes: z.int().min(0).max(FILE_BYTES),
          sha256: DigestSchema,
        }),
      )
      .max(VERSION_FILES),
  }),
  created_at: TimestampSchema,
});
export type Version = z.infer<typeof VersionSchema>;

export const ExactVersionSchema = z.strictObject({ listing: ListingSchema, version: VersionSchema });
export type ExactVersion = z.infer<typeof ExactVersionSchema>;

export const ListSchema = z.strictObject({
  items: z.array(ExactVersionSchema).max(LIST_ITEMS),
  next_cursor: Cursor.nullable(),
});
export type List = z.infer<typeof ListSchema>;

export const DetailSchema = z.strictObject({
  listing: ListingSchema,
  versions: z.array(VersionSchema).max(LIST_ITEMS),
  next_cursor: Cursor.nullable(),
});
export type Detail = z.infer<typeof DetailSchema>;

/** How far a submission is. */
export const PublicationSchema = z.strictObject({
  submission_id: LowerCaseUuid,
  publisher_id: PublisherId,
  request_sha256: DigestSchema,
  listing_id: ListingIdSchema,
  version_id: VersionIdSchema,
  state: z.enum(["processing", "published", "failed"]),
  failure: z.strictObject({ code: z.string(), reason: z.string() }).nullable(),
  created_at: TimestampSchema,
  updated_at: TimestampSchema,
});
export type Publication = z.infer<typeof PublicationSchema>;

export const ReportSchema = z.strictObject({
  report_id: ReportIdSchema,
  state: z.enum(["open", "resolved"]),
  created_at: TimestampSchema,
});
export type Report = z.infer<typeof ReportSchema>;

export const DownloadSchema = z.strictObject({
  bytes: BytesSchema,
  filename: z.string().regex(/^version_[0-9a-f-]+\.tar\.gz$/),
  content_type: z.literal("application/gzip"),
});
export type Download = z.infer<typeof DownloadSchema>;

/** Standard Base64 in its one canonical spelling: no bits beyond the data. */
const BASE64 = /^[A-Za-z0-9+/]+(?:[AQgw]==|[AEIMQUYcgkosw048]=)?$/;

/**
 * Finds the size without decoding: every 4 characters stand for 3 bytes, less one for each "=" at
 * the end. "QQ==" gives 4 / 4 * 3 - 2 = 1. This holds only for a text whose length is a multiple
 * of 4.
 */
const decodedLength = (base64: string): number =>
  (base64.length / 4) * 3 - (base64.endsWith("==") ? 2 : base64.endsWith("=") ? 1 : 0);

/**
 * The form is checked first, and abort stops there, so decodedLength sees only well-formed text.
 * "QQ=" fails by its length and "QR==" by the pattern, as R sets bits that belong to no byte. An
 * empty text fails too, because the pattern wants at least one character.
 */
const Base64Archive = z
  .string()
  .refine((text) => text.length % 4 === 0 && BASE64.test(text), { abort: true })
  .superRefine(within(ARCHIVE_BYTES, decodedLength));

export const SubmissionSchema = z.strictObject({
  contract_version: ContractVersion,
  submission_id: LowerCaseUuid,
  /** null for the first version of an item. */
  listing_id: ListingIdSchema.nullable(),
  metadata: MetadataSchema,
  /** Of the archive. */
  sha256: DigestSchema,
  archive_base64: Base64Archive,
  consent: z.literal(true),
});
export type Submission = z.infer<typeof SubmissionSchema>;

/**
 * A reason of only white space is refused. The trim serves that test alone and does not change the
 * value that is passed on.
 */
export const ReportRequestSchema = z.strictObject({
  contract_version: ContractVersion,
  report_key: LowerCaseUuid,
  listing_id: ListingIdSchema,
  version_id: VersionIdSchema.nullable(),
  reason: normalisedText(2000).refine((reason) => reason.trim() !== ""),
});
export type ReportRequest = z.infer<typeof ReportRequestSchema>;

/**
 * Spread into the shapes that ask for a page. Both fields can be left out.
 */
const paging = { limit: z.int().min(1).max(LIST_ITEMS).optional(), cursor: Cursor.optional() };

/**
 * The order of the steps matters. Composing comes first, so that characters are counted in their
 * composed form. The pattern runs before the trim, so a line break at either end is refused and
 * not silently removed. With the u flag a surrogate pair is one character and passes, while half a
 * pair is refused. Spreading the text counts code points, so an emoji made of one pair counts as 1
 * of the 128.
 */
const SearchText = z
  .string()
  .normalize("NFC")
  .regex(/^[^\p{Cc}\p{Cs}]*$/u)
  .trim()
  .superRefine(within(128, (text) => [...text].length));

export const ListRequestSchema = z.strictObject({
  ...paging,
  q: SearchText.optional(),
  kind: ItemKindSchema.optional(),
});
export type ListRequest = z.infer<typeof ListRequestSchema>;

/** A place in the connector catalog: a number without leading zeros. */
const REGISTRY_CURSOR_PATTERN = /^(?:0|[1-9][0-9]{0,8})$/;

/**
 * A new action also needs an entry in MARKETPLACE_VALUES, or its satisfies clause no longer
 * compiles. The list action has its paging inside query, while detail has it beside listing_id.
 */
export const MarketplaceActionSchema = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("list"), query: ListRequestSchema }),
  z.strictObject({ action: z.literal("detail"), listing_id: ListingIdSchema, ...paging }),
  z.strictObject({
    action: z.literal("version"),
    listing_id: ListingIdSchema,
    version_id: VersionIdSchema,
  }),
  z.strictObject({
    action: z.literal("download"),
    listing_id: ListingIdSchema,
    version_id: VersionIdSchema,
  }),
  z.strictObject({ action: z.literal("status"), submission_id: LowerCaseUuid }),
  z.strictObject({ action: z.literal("submit"), submission: SubmissionSchema }),
  z.strictObject({ action: z.literal("report"), report: ReportRequestSchema }),
  z.strictObject({
    action: z.literal("connectors"),
    query: z.string().trim().max(CONNECTOR_REGISTRY_QUERY_LIMIT).optional(),
    cursor: z.string().regex(REGISTRY_CURSOR_PATTERN).optional(),
    /** Asks for packages that run on this computer too. */
    local: z.literal(true).optional(),
  }),
  z.strictObject({ action: z.literal("connector_avatar"), registry_id: RegistryIdSchema }),
]);
export type MarketplaceAction = z.infer<typeof MarketplaceActionSchema>;

/** What each action gives when it succeeds. */
export const MARKETPLACE_VALUES = {
  list: ListSchema,
  detail: DetailSchema,
  version: ExactVersionSchema,
  download: DownloadSchema,
  status: PublicationSchema,
  submit: PublicationSchema,
  report: ReportSchema,
  connectors: RegistryPageSchema,
  connector_avatar: RegistryAvatarSchema,
} as const satisfies Record<MarketplaceAction["action"], z.ZodType>;

/** Every call has a fresh id, by which it can be cancelled. */
export const MarketplaceRequestSchema = z.union([
  z.strictObject({ request_id: LowerCaseUuid, request: MarketplaceActionSchema }),
  z.strictObject({ request_id: LowerCaseUuid, cancel: z.literal(true) }),
]);
/**
 * A message has either request or cancel. With both it matches neither shape, as each refuses the
 * other's field.
 */
export type MarketplaceRequest = z.infer<typeof MarketplaceRequestSchema>;

export const MarketplaceErrorSchema = z.strictObject({
  ok: z.literal(false),
  error: z.enum([
    "invalid_params",
    "value_too_large",
    "unauthorized",
    "forbidden",
    "conflict",
    "withdrawn",
    "not_found",
    "unavailable",
    "invalid_state",
    "rate_limited",
    "cancelled",
    "timeout",
    "invalid_response",
  ]),
  reason: z.string().optional(),
  /** The size that was found and the one allowed, in bytes or items. */
  observed: z.int().nonnegative().optional(),
  cap: z.int().nonnegative().optional(),
  listing_id: ListingIdSchema.optional(),
  version_id: VersionIdSchema.nullable().optional(),
});
export type MarketplaceError = z.infer<typeof MarketplaceErrorSchema>;

/**
 * ok decides which shape applies, so an answer with ok true must have a value that fits the given
 * schema and may not carry an error.
 */
export const marketplaceResultSchema = <Value extends z.ZodType>(value: Value) =>
  z.discriminatedUnion("ok", [z.strictObject({ ok: z.literal(true), value }), MarketplaceErrorSchema]);
export type MarketplaceResult<Value> = { readonly ok: true; readonly value: Value } | MarketplaceError;

/** The answer to a request that does not match its shape. */
export function marketplaceRequestRefusal(error: z.ZodError): MarketplaceError {
  // null means that the failure is not purely one of size. A title of 202 bytes alone gives
  // value_too_large with observed 202 and cap 200; with a wrong licence beside it, the answer is
  // invalid_params without sizes.
  const excess = sizeExcessOf(error);
  return excess === null
    ? { ok: false, error: "invalid_params" }
    : { ok: false, error: "value_too_large", ...excess };
}
