/*
 * Pins down which marketplace messages the schemas take and which they refuse, and how a refusal
 * is worded. Valid samples are built first from a few shared constants, with smaller ones nested
 * in larger ones, such as metadata in version and submission. The tests then spread a change over
 * a copy, so no sample is altered and the order of the tests does not matter. The samples must
 * stay valid: otherwise a case that expects a refusal could pass for the wrong reason.
 */
import { describe, expect, it } from "vitest";
import { fieldFates } from "../values/field-fates";
import {
  ARCHIVE_BYTES,
  DownloadSchema,
  ListSchema,
  MarketplaceErrorSchema,
  MarketplaceRequestSchema,
  marketplaceRequestRefusal,
  PublicationSchema,
  VersionSchema,
} from "./contract";
import {
  ExportReplySchema,
  ExportRequestSchema,
  PublicationToolInputSchema,
  PublicationToolResultSchema,
} from "./export";
import { MetadataSchema, PublicationIntentSchema, PublishedItemSchema } from "./items";

/**
 * Has letters among its digits, so that the case with an id in capitals really differs from it.
 */
const uuid = "0192f3a1-7c4e-7abc-8def-0123456789ab";
const listing_id = `listing_${uuid}`;
const version_id = `version_${uuid}`;
const sha256 = "0f".repeat(32);
/**
 * Has exactly three decimals of a second, which TimestampSchema demands.
 */
const at = "2026-03-01T10:00:00.000Z";
const metadata = {
  kind: "skill",
  title: "Tidy mail",
  description: "",
  inputs: "",
  outputs: "",
  requirements: "",
  author: "Mia",
  licence: "MIT",
  version_label: "1",
  skill: null,
  skills: ["mail"],
  notices: [{ path: "a.md", author: "Bo", licence: "MIT" }],
};
const listing = {
  listing_id,
  publisher_id: "p",
  kind: "skill",
  state: "published",
  latest_version_id: version_id,
  created_at: at,
  updated_at: at,
};
const version = {
  contract_version: 1,
  listing_id,
  version_id,
  ordinal: 1,
  state: "published",
  metadata,
  sha256,
  archive_bytes: 1,
  uncompressed_bytes: 1,
  manifest: { contract_version: 1, files: [{ path: "a.md", bytes: 0, sha256 }] },
  created_at: at,
};
/**
 * Failed rather than published, so that failure is an object and its own fields are part of the
 * sample too.
 */
const publication = {
  submission_id: uuid,
  publisher_id: "p",
  request_sha256: sha256,
  listing_id,
  version_id,
  state: "failed",
  failure: { code: "c", reason: "r" },
  created_at: at,
  updated_at: at,
};
/**
 * "QQ==" is the Base64 of a single byte. The digest need not belong to it, since the schema looks
 * at the two fields separately.
 */
const submission = {
  contract_version: 1,
  submission_id: uuid,
  listing_id: null,
  metadata,
  sha256,
  archive_base64: "QQ==",
  consent: true,
};
const snapshot = { path: "a.md", bytes: 1, sha256 };
const item = { kind: "skill", id: "s" };
const published = { listing_id, version: version_id, submitted_sha256: sha256, submitted_at: at };
const intent = { submission_id: uuid, listing_id, metadata, sha256, files: [snapshot], submitted_at: at };
const prepare = { action: "prepare", item, files: ["a.md"], expected: [snapshot], metadata };
const request = (fields: object) => ({ request_id: uuid, request: fields });

it.each([
  ["request", MarketplaceRequestSchema, request({ action: "submit", submission })],
  ["cancel", MarketplaceRequestSchema, { request_id: uuid, cancel: true }],
  ["error", MarketplaceErrorSchema, { ok: false, error: "timeout" }],
  ["list", ListSchema, { items: [{ listing, version }], next_cursor: null }],
  ["publication", PublicationSchema, publication],
  ["export request", ExportRequestSchema, prepare],
  [
    "export reply",
    ExportReplySchema,
    { state: "selection", files: [{ ...snapshot, text: null }], metadata, published },
  ],
  ["published item", PublishedItemSchema, published],
  ["intent", PublicationIntentSchema, intent],
  [
    "tool input",
    PublicationToolInputSchema,
    {
      owner: { organization_id: "o", user_id: "u" },
      host_epoch: uuid,
      request: { action: "observe", exchange_id: uuid, reply: { ok: true, value: publication } },
    },
  ],
  [
    "tool result",
    PublicationToolResultSchema,
    { state: "platform", exchange_id: uuid, request: { action: "submit", submission } },
  ],
])("refuses an undeclared field everywhere: %s", (_name, schema, sample) => {
  // Comparing whole sets demands that "refused" is the one fate found. A sample that yielded no
  // fates would fail as well, because an empty set is not equal to this one.
  expect(new Set(Object.values(fieldFates(schema, sample)))).toEqual(new Set(["refused"]));
});

it("drops the role that stored metadata may still have, and refuses it in new metadata", () => {
  const withRole = { ...metadata, role: "helper" };
  // toStrictEqual also fails on a key whose value is undefined, so role has to be gone from the
  // result and not merely emptied.
  expect(VersionSchema.parse({ ...version, metadata: withRole }).metadata).toStrictEqual(metadata);
  expect(PublicationIntentSchema.parse({ ...intent, metadata: withRole }).metadata).toStrictEqual(metadata);
  expect(MetadataSchema.safeParse(withRole).success).toBe(false);
});

describe("a request", () => {
  const submit = (change: object) => ({ action: "submit", submission: { ...submission, ...change } });
  const withMetadata = (change: object) => submit({ metadata: { ...metadata, ...change } });
  const connectors = (fields: object) => ({ action: "connectors", ...fields });
  const search = (q: string) => ({ action: "list", query: { q } });
  // The two sizes used below cover both kinds of padding: 4194304 bytes leave a remainder of 1
  // when divided by 3 and end in "==", and one byte more ends in "=".
  const archive = (bytes: number) => Buffer.alloc(bytes).toString("base64");

  // Each row names the outcome: "taken", "invalid", or the size found and its cap. Sizes are
  // counted in different units. "é" has 2 bytes in UTF-8, so 101 of them make 202. An "e" with a
  // combining accent has 3 bytes, yet 100 of these fit into 200 once composed. A search counts
  // code points, so 128 emoji fit although they are 256 UTF-16 units, and the spaces around them
  // are not counted. Where a size and something else are wrong together, the outcome is "invalid".
  it.each<[string, object, string]>([
    ["the longest title", withMetadata({ title: "a".repeat(200) }), "taken"],
    ["a title too long in bytes", withMetadata({ title: "é".repeat(101) }), "202 of 200"],
    ["a title that fits once composed", withMetadata({ title: "e\u0301".repeat(100) }), "taken"],
    ["the most skills", withMetadata({ skills: Array(63).fill("a") }), "taken"],
    ["one skill more", withMetadata({ skills: Array(64).fill("a") }), "64 of 63"],
    ["a long title and a wrong licence", withMetadata({ title: "é".repeat(101), licence: "GPL" }), "invalid"],
    ["the largest archive", submit({ archive_base64: archive(ARCHIVE_BYTES) }), "taken"],
    [
      "one byte more",
      submit({ archive_base64: archive(ARCHIVE_BYTES + 1) }),
      `${ARCHIVE_BYTES + 1} of ${ARCHIVE_BYTES}`,
    ],
    ["bits beyond the data", submit({ archive_base64: "QR==" }), "invalid"],
    ["Base64 cut short", submit({ archive_base64: "QQ=" }), "invalid"],
    ["no consent", submit({ consent: false }), "invalid"],
    ["the longest search", search(` ${"🎉".repeat(128)} `), "taken"],
    ["a longer search", search("🎉".repeat(129)), "129 of 128"],
    ["a search with a control character", search("a\u0000"), "invalid"],
    ["a search with half a character", search("a\ud83c"), "invalid"],
    ["a page too large", { action: "list", query: { limit: 51 } }, "invalid"],
    ["the first catalog page", connectors({ cursor: "0" }), "taken"],
    ["a far catalog page", connectors({ cursor: "123456789" }), "taken"],
    ["a cursor with a leading zero", connectors({ cursor: "01" }), "invalid"],
    ["a cursor too long", connectors({ cursor: "1234567890" }), "invalid"],
    [
      "a report without words",
      {
        action: "report",
        report: { contract_version: 1, report_key: uuid, listing_id, version_id: null, reason: " \n" },
      },
      "invalid",
    ],
    ["an id in capitals", { action: "status", submission_id: uuid.toUpperCase() }, "invalid"],
  ])("with %s", (_name, fields, outcome) => {
    const { error } = MarketplaceRequestSchema.safeParse(request(fields));
    // Stays undefined when parsing succeeded, and that is how "taken" is recognised below. told
    // alone cannot show it, as it reads "invalid" in that case too.
    const refusal = error && marketplaceRequestRefusal(error);
    const told = refusal?.error === "value_too_large" ? `${refusal.observed} of ${refusal.cap}` : "invalid";
    expect(refusal === undefined ? "taken" : told).toBe(outcome);
  });
});

it("exports between 1 and 127 files, and only with consent", () => {
  const paths = (count: number) => Array.from({ length: count }, (_, index) => `${index}.md`);
  const accepts = (change: object) => ExportRequestSchema.safeParse({ ...prepare, ...change }).success;
  // Tries both limits and the counts just outside them. expected keeps its one snapshot
  // throughout, as the schema does not compare it with files.
  expect([0, 1, 127, 128].map((count) => accepts({ files: paths(count) }))).toEqual([
    false,
    true,
    true,
    false,
  ]);
  const submit = { action: "submit", item, preview_id: uuid };
  expect(ExportRequestSchema.safeParse({ ...submit, consent: true }).success).toBe(true);
  expect(ExportRequestSchema.safeParse(submit).success).toBe(false);
});

it("takes the bytes of a download, and nothing that looks like them", () => {
  const download = { filename: `${version_id}.tar.gz`, content_type: "application/gzip" };
  expect(DownloadSchema.safeParse({ ...download, bytes: new Uint8Array(2) }).success).toBe(true);
  // The same two bytes as a plain array of numbers are refused.
  expect(DownloadSchema.safeParse({ ...download, bytes: [1, 2] }).success).toBe(false);
});
