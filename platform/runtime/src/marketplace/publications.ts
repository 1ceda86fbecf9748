/*
 * An item goes out in steps: a preview lists its files, prepare packs the chosen ones into one
 * archive, and submit notes the intent in the item's record and hands back a request. Nothing here
 * calls the marketplace: such a request leaves with an exchange id, and the work goes on when an
 * "observe" step brings the reply under that id. The waiting snapshot and the open exchanges live
 * in memory, while the noted submission lets a later "recover" step ask how it ended.
 */
import { randomUUID } from "node:crypto";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import { digestOf } from "@mivo/node/digest";
import { ARCHIVE_BYTES } from "@mivo/shared/marketplace/contract";
import type {
  ExportItem,
  ExportReply,
  ExportRequest,
  PlatformReply,
  PlatformRequest,
  PublicationToolInput,
  PublicationToolResult,
} from "@mivo/shared/marketplace/export";
import type { ExportSnapshot, PublicationIntent } from "@mivo/shared/marketplace/items";
import { type Metadata, MetadataSchema, skillNames } from "@mivo/shared/marketplace/items";
import {
  checkFiles,
  MANIFEST_FILE,
  PackageFault,
  requireFiles,
  withManifest,
} from "@mivo/shared/marketplace/package";
import { isPrivateExportFile } from "@mivo/shared/marketplace/private-files";
import { SkillNameSchema } from "@mivo/shared/records/trained-task";
import { packTar, type TarFile } from "@mivo/shared/values/tar";
import type { RuntimeContext } from "../context";
import { type ItemFile, readItemFiles, staysHere, toExportFile } from "./files";
import { findItem, type Item, notePublication } from "./items";
import { proposeMetadata } from "./metadata";

/** What each item's last publication said of it. */
const LAST_METADATA = "_published_metadata";
/**
 * The limit is inclusive: 128 files get a selection, 129 get "value_too_large".
 */
const SELECTION_FILES = 128;

export interface Publications {
  /** Takes one step: gives the reply for the person, or the request that the marketplace has to answer first. */
  answer(input: PublicationToolInput): Promise<PublicationToolResult>;
}

/** A snapshot that waits for the person's yes. */
interface Prepared extends Package {
  readonly preview_id: string;
  /**
   * Ties the snapshot to its item, so that its preview id cannot submit another one.
   */
  readonly key: string;
  readonly metadata: Metadata;
}

interface Package {
  readonly archive: Buffer;
  /**
   * The digest of the compressed archive, not of the tar inside it. A repeated submission is
   * recognised by it.
   */
  readonly sha256: string;
  readonly files: readonly TarFile[];
}

/** A request that the main process makes for this program. */
interface Exchange {
  /**
   * Only kind and id are kept. The item is looked up anew when the reply comes, so its record is
   * read as it stands then.
   */
  readonly item: ExportItem;
  /**
   * Decides how a refusal reads: "not_found" means an absent submission after "status", but a lost
   * listing after "submit".
   */
  readonly action: PlatformRequest["action"];
  readonly submission: PublicationIntent;
}

/**
 * Also the answer to a preview id that no longer holds, and to a recovery with nothing submitted
 * or published.
 */
const CHANGED: ExportReply = { state: "changed" };
const PENDING: ExportReply = { state: "pending" };
const failed = (error: string, file?: string): ExportReply => ({
  state: "failed",
  error,
  ...(file === undefined ? {} : { file }),
});

/** Errors after which the marketplace may have the submission all the same. */
const isUncertain = (error: string) =>
  ["unavailable", "timeout", "cancelled", "invalid_response", "conflict"].includes(error);

/**
 * Serves both as the key of the prepared snapshot and as the key of the stored metadata, so its
 * form must stay stable for old records to be found.
 */
const keyOf = ({ kind, id }: ExportItem) => `${kind} ${id}`;
const toSnapshot = ({ path, content }: TarFile): ExportSnapshot => ({
  path,
  bytes: content.length,
  sha256: digestOf(content),
});

export function createPublications(
  context: Pick<RuntimeContext, "directory" | "records" | "now">,
): Publications {
  const { records, now } = context;
  // There is one place for all items: a second prepare replaces the first snapshot, whose preview
  // id then gets "changed".
  let prepared: Prepared | null = null;
  const exchanges = new Map<string, Exchange>();

  // Remembers the exchange before the request goes out, as the reply names nothing but the
  // exchange id.
  function ask({ kind, id }: Item, submission: PublicationIntent, request: PlatformRequest) {
    const exchange_id = randomUUID();
    exchanges.set(exchange_id, { item: { kind, id }, action: request.action, submission });
    return { state: "platform", exchange_id, request } as const;
  }

  // Builds everything except the archive from the intent, so a repeated sending carries the same
  // submission id, metadata and digest as the first.
  function send(item: Item, intent: PublicationIntent, archive: Buffer) {
    const { submission_id, listing_id, metadata, sha256 } = intent;
    const content = { metadata, sha256, archive_base64: archive.toString("base64") };
    const submission = { contract_version: 1, submission_id, listing_id, ...content, consent: true } as const;
    return ask(item, intent, { action: "submit", submission });
  }

  async function preview(item: Item): Promise<ExportReply> {
    const files = (await readItemFiles(item.folder, item.kind)).map(({ file }) => file);
    if (files.length > SELECTION_FILES) return failed("value_too_large");
    // Nobody should write about an item that cannot be published yet.
    requireFiles(files, item.kind);
    const last = records.own(LAST_METADATA, keyOf(item), MetadataSchema)?.value ?? null;
    const metadata = proposeMetadata(item, files, last);
    return { state: "selection", files, metadata, published: item.published ?? null };
  }

  async function prepare(
    item: Item,
    { files, expected, metadata }: Extract<ExportRequest, { action: "prepare" }>,
  ): Promise<ExportReply> {
    // Order does not matter, but both sides must name the same paths: choosing a and b while
    // expecting only a fails on the size, 2 against 1.
    const chosen = new Set(files);
    if (chosen.size !== expected.length || !expected.every(({ path }) => chosen.has(path)))
      return failed("invalid_params");
    // Paths are judged before anything is read from the folder; the check for private files
    // further down needs what was read.
    const named = files.find((path) => staysHere(path, item.kind));
    if (named !== undefined) return failed("excluded_content", named);
    // The expected digests must still match the folder. The content found by this reading is also
    // what gets packed.
    const found = await readUnchanged(item, expected);
    if (!found) return CHANGED;
    const leak = found.find(({ file }) => isPrivateExportFile(file, item.kind));
    if (leak) return failed("excluded_content", leak.file.path);
    requireFiles(expected, item.kind, metadata.notices);
    const skills = item.kind === "coworker" ? skillNames(expected.map(({ path }) => path)) : [];
    const misnamed = skills.find((name) => !SkillNameSchema.safeParse(name).success);
    if (misnamed !== undefined) return failed("package_content", `skills/${misnamed}/SKILL.md`);

    const { kind, skill } = item;
    const preview_id = randomUUID();
    // The item's own kind and skill and the skills found among the paths come last, so they
    // override whatever the request's metadata says.
    const told = { ...metadata, kind, skill, skills };
    // The assignment happens only once packing has succeeded. If it throws, the earlier snapshot
    // stays in place.
    prepared = { preview_id, key: keyOf(item), metadata: told, ...(await pack(found)) };
    return { state: "ready", preview_id, files: prepared.files.map(toExportFile), metadata: told };
  }

  async function submit(item: Item, preview_id: string): Promise<PublicationToolResult> {
    // Held in a local constant because another step may replace or clear the shared one during the
    // awaits below.
    const snapshot = prepared;
    if (snapshot?.preview_id !== preview_id || snapshot.key !== keyOf(item)) return CHANGED;
    const { archive, sha256, metadata } = snapshot;
    const files = snapshot.files.map(toSnapshot);
    // The archive is already packed, yet the folder is compared once more: an edit or removal
    // since the preview stops the submission. Files added since then do not count.
    if (!(await readUnchanged(item, files))) return CHANGED;
    const submitted_at = new Date(now()).toISOString();
    // An item published before keeps its listing; null stands for one that has none yet.
    const listing_id = item.published?.listing_id ?? null;
    const intent = { submission_id: randomUUID(), listing_id, metadata, sha256, files, submitted_at };
    // Kept before anything leaves, so that no crash makes a second listing of it.
    notePublication(context, item, { marketplace_submission: intent });
    return send(item, intent, archive);
  }

  function recover(item: Item): PublicationToolResult {
    const { submission, published } = item;
    // An open submission goes before an earlier publication: while an update is under way, its
    // status is asked for instead of reporting the old version.
    if (submission) {
      return ask(item, submission, { action: "status", submission_id: submission.submission_id });
    }
    return published
      ? { state: "published", listing_id: published.listing_id, version: published.version }
      : CHANGED;
  }

  /** Sends the very snapshot that the person agreed to, or none. */
  async function sendAgain(item: Item, submission: PublicationIntent): Promise<PublicationToolResult> {
    // The archive in memory is used if it is the same one. Otherwise the files are packed again,
    // and the result goes out only if its digest equals the noted one.
    if (prepared?.sha256 === submission.sha256) return send(item, submission, prepared.archive);
    const files = await readUnchanged(item, submission.files);
    const packed = files && (await pack(files));
    if (packed?.sha256 === submission.sha256) return send(item, submission, packed.archive);
    // The agreed snapshot can no longer be made, so the submission is dropped, which lets the item
    // be previewed and prepared again.
    notePublication(context, item, { marketplace_submission: undefined });
    return CHANGED;
  }

  async function observe(
    item: Item,
    { action, submission }: Exchange,
    reply: PlatformReply,
  ): Promise<PublicationToolResult> {
    if (!reply.ok) {
      // A status of "not_found" tells that the submission never arrived, so it is sent again. Any
      // other error leaves it noted for a later recovery.
      if (action === "status") return reply.error === "not_found" ? sendAgain(item, submission) : PENDING;
      if (isUncertain(reply.error)) return PENDING;
      // Without its old listing the item can still get a new one.
      const marketplace = reply.error === "not_found" ? undefined : item.published;
      notePublication(context, item, { marketplace, marketplace_submission: undefined });
      return failed(reply.error);
    }
    const { submission_id, listing_id, version_id, state, failure } = reply.value;
    // A reply about another submission settles nothing, so the record stays as it is.
    if (submission_id !== submission.submission_id || state === "processing") return PENDING;
    prepared = null;
    if (state === "failed") {
      notePublication(context, item, { marketplace_submission: undefined });
      return failed(failure?.code ?? "unavailable");
    }
    const { sha256: submitted_sha256, submitted_at, metadata } = submission;
    const marketplace = { listing_id, version: version_id, submitted_sha256, submitted_at };
    notePublication(context, item, { marketplace, marketplace_submission: undefined });
    // Stored only after success, so the next preview proposes the words of a version that was
    // really published.
    records.put(LAST_METADATA, keyOf(item), metadata);
    return { state: "published", listing_id, version: version_id };
  }

  async function step({ owner, request }: PublicationToolInput): Promise<PublicationToolResult> {
    if (request.action === "observe") {
      const exchange = exchanges.get(request.exchange_id);
      // An exchange is used up by its first reply; a second one with the same id finds nothing and
      // gets "pending".
      exchanges.delete(request.exchange_id);
      // The item's record still tells of the submission, whose state the person can ask for.
      if (!exchange) return PENDING;
      const item = findItem(context, exchange.item, owner);
      return item ? observe(item, exchange, request.reply) : failed("not_found");
    }
    const item = findItem(context, request.item, owner);
    if (!item) return failed("not_found");
    if (request.action === "recover") return recover(item);
    // Recovery has to be handled above this line, for an open submission blocks preview, prepare
    // and submit until it is settled.
    if (item.submission) return PENDING;
    switch (request.action) {
      case "preview":
        return preview(item);
      case "prepare":
        return prepare(item, request);
      case "submit":
        return submit(item, request.preview_id);
    }
  }

  return {
    async answer(input) {
      try {
        // The await matters: without it a rejected step would pass by the catch below, and a
        // package fault would reach the caller as an exception.
        return await step(input);
      } catch (error) {
        if (error instanceof PackageFault) return failed(error.reason, error.path);
        throw error;
      }
    },
  };
}

/** The files of a snapshot as they are now; null when one of them is gone or has changed. */
async function readUnchanged(
  { folder, kind }: Item,
  snapshot: readonly ExportSnapshot[],
): Promise<readonly ItemFile[] | null> {
  const current = new Map((await readItemFiles(folder, kind)).map((found) => [found.file.path, found]));
  // The manifest is left out of the comparison because packing adds it anew.
  const files = snapshot.filter(({ path }) => path !== MANIFEST_FILE);
  const found = files.flatMap(({ path, sha256 }) => {
    const one = current.get(path);
    return one?.file.sha256 === sha256 ? [one] : [];
  });
  // One missing or altered file makes the lengths differ, say 2 found of 3, and the whole result
  // null. An empty snapshot gives an empty list, not null.
  return found.length === files.length ? found : null;
}

async function pack(found: readonly ItemFile[]): Promise<Package> {
  const contents = found.map(({ file: { path }, content }) => {
    // A file listed without its content cannot be packed, and counts as too large.
    if (!content) throw new PackageFault("value_too_large", "The file is too large", path);
    return { path, content };
  });
  checkFiles(contents);
  const files = withManifest(contents, digestOf);
  const archive = await promisify(gzip)(packTar(files), { level: 9 });
  // The limit applies to the compressed size.
  if (archive.length > ARCHIVE_BYTES) throw new PackageFault("value_too_large", "The package is too large");
  return { archive, sha256: digestOf(archive), files };
}
