import { createHash, randomUUID } from "node:crypto";
import { mkdir, open, rm, statfs } from "node:fs/promises";
import { join } from "node:path";
import { digestOf } from "@mivo/node/digest";
import {
  ATTACHMENT_CHUNK_BYTES,
  ATTACHMENT_MANIFEST_START,
  type UploadStatus,
} from "@mivo/shared/runtime/protocol/attachments";
import type { attachmentTools } from "@mivo/shared/runtime/protocol/tools/attachments";
import type { ToolInput } from "@mivo/shared/runtime/protocol/tools/define";
import type { Database } from "better-sqlite3";
import { refuse } from "../refusal";
import type { KeptFiles } from "./kept-files";

type Steps = typeof attachmentTools.attachment_upload;

interface UploadRow {
  readonly id: string;
  readonly state: UploadStatus["state"];
  readonly offset: number;
  readonly total: number;
  readonly request_sha256: string;
  /** The draft, name and media type. */
  readonly metadata_json: string;
  readonly result_json: string | null;
}

interface Metadata {
  readonly draft_id: string;
  readonly name: string;
  readonly media_type: string;
}

/** How long an upload waits for its next piece, and how long one that has ended is remembered. */
const WAIT_MS = 24 * 60 * 60_000;
/** Neither column is read here: one Runtime has the store for itself. */
const HERE = { runtime: "local", fence: 0 };

/** Files that arrive piece by piece. */
export function createUploads(database: Database, root: string, files: KeptFiles, now: () => number) {
  const sql = {
    insert: database.prepare(
      `INSERT INTO attachment_uploads (id, runtime, owner, operation_id, request_sha256, state, reserved, total, offset,
         created_at, byte_at, fence, processor_pending, metadata_json)
       VALUES (@id, @runtime, @owner, @operation_id, @request_sha256, 'receiving', @total, @total, 0, @at, @at, @fence, 0,
         @metadata)`,
    ),
    begun: database.prepare<[string, string, string], UploadRow>(
      "SELECT * FROM attachment_uploads WHERE runtime = ? AND owner = ? AND operation_id = ?",
    ),
    find: database.prepare<[string, string], UploadRow>(
      "SELECT * FROM attachment_uploads WHERE id = ? AND metadata_json ->> '$.draft_id' = ?",
    ),
    chunk: database.prepare<[string, number], { sha256: string }>(
      "SELECT sha256 FROM attachment_upload_chunks WHERE upload_id = ? AND chunk_index = ?",
    ),
    chunks: database.prepare<[string], { chunk_index: number; length: number; sha256: string }>(
      "SELECT chunk_index, length, sha256 FROM attachment_upload_chunks WHERE upload_id = ? ORDER BY chunk_index",
    ),
    insertChunk: database.prepare(
      "INSERT INTO attachment_upload_chunks (upload_id, chunk_index, length, sha256, accepted) VALUES (?, ?, ?, ?, 1)",
    ),
    advance: database.prepare("UPDATE attachment_uploads SET offset = offset + ?, byte_at = ? WHERE id = ?"),
    setState: database.prepare(
      `UPDATE attachment_uploads SET state = @state, result_json = @result,
         terminal_at = iif(@state IN ('receiving', 'processing'), NULL, @at) WHERE id = @id`,
    ),
    // One that was looked at when the daemon ended can be completed again.
    reopen: database.prepare("UPDATE attachment_uploads SET state = 'receiving' WHERE state = 'processing'"),
    silent: database.prepare<[number], { id: string }>(
      "SELECT id FROM attachment_uploads WHERE state = 'receiving' AND byte_at < ?",
    ),
    forget: database.prepare("DELETE FROM attachment_uploads WHERE terminal_at < ?"),
  };
  sql.reopen.run();

  const placeOf = (id: string) => join(root, "arriving", id);

  const statusOf = ({ id, state, offset, total, result_json }: UploadRow): UploadStatus => ({
    id,
    state,
    offset,
    total,
    result: result_json === null ? null : JSON.parse(result_json),
  });

  const find = ({ upload_id, draft_id }: { readonly upload_id: string; readonly draft_id: string }) =>
    sql.find.get(upload_id, draft_id) ??
    refuse("path_not_found", "There is no such upload", { reason: "upload_not_found" });

  async function end(id: string, state: UploadStatus["state"], result: object | null = null): Promise<void> {
    // On a full disk there is no room to note it down before the file is gone.
    await rm(placeOf(id), { force: true });
    sql.setState.run({ id, state, at: now(), result: result && JSON.stringify(result) });
  }

  async function keep({ id, metadata_json }: UploadRow): Promise<void> {
    const { name, media_type }: Metadata = JSON.parse(metadata_json);
    try {
      const file = await files.keep({ path: placeOf(id), name, media_type });
      await end(id, "committed", { attachment_id: file.id, kind: file.kind });
    } catch (error) {
      await end(id, "failed");
      throw error;
    }
  }

  /** Pieces of one upload come one after another, and a repeated one may overtake the answer to the first. */
  const writing = new Map<string, Promise<unknown>>();
  async function inTurn<Answer>(id: string, step: () => Promise<Answer>): Promise<Answer> {
    const earlier = writing.get(id);
    const running = (async () => {
      await earlier?.catch(() => {});
      return step();
    })();
    writing.set(id, running);
    try {
      return await running;
    } finally {
      if (writing.get(id) === running) writing.delete(id);
    }
  }

  return {
    async begin(request: ToolInput<Steps["begin"]>): Promise<UploadStatus> {
      const { operation_id, app_scope: owner = "", bytes: total, draft_id, name, media_type } = request;
      const metadata = JSON.stringify({ draft_id, name, media_type } satisfies Metadata);
      const request_sha256 = digestOf(`${total} ${metadata}`);
      const begun = () => sql.begun.get(HERE.runtime, owner, operation_id);
      const earlier = begun();
      if (earlier && earlier.request_sha256 !== request_sha256)
        refuse("invalid_params", "The operation belongs to another file", { reason: "operation_reused" });
      if (earlier) return statusOf(earlier);
      const id = randomUUID();
      await mkdir(join(root, "arriving"), { recursive: true, mode: 0o700 });
      const { bavail, bsize } = await statfs(root);
      // Whatever else is to be saved needs the last of it.
      if (bavail * bsize < total) refuse("out_of_resources", "The disk is full", { resource: "disk" });
      await (await open(placeOf(id), "w", 0o600)).close();
      sql.insert.run({ ...HERE, id, owner, operation_id, request_sha256, total, metadata, at: now() });
      return statusOf(find({ upload_id: id, draft_id }));
    },

    chunk: (request: ToolInput<Steps["chunk"]>): Promise<UploadStatus> =>
      inTurn(request.upload_id, async () => {
        const { upload_id: id, index, offset, length, sha256 } = request;
        const upload = find(request);
        const data = Buffer.from(request.data_base64, "base64");
        if (data.length !== length || digestOf(data) !== sha256)
          refuse("invalid_params", "The piece did not arrive whole", { reason: "chunk_mismatch" });
        if (sql.chunk.get(id, index)?.sha256 === sha256) return statusOf(upload);
        const isNext =
          upload.state === "receiving" &&
          offset === upload.offset &&
          offset === index * ATTACHMENT_CHUNK_BYTES &&
          length === Math.min(ATTACHMENT_CHUNK_BYTES, upload.total - offset);
        if (!isNext)
          refuse("invalid_state", "The piece is not the next one", {
            state: upload.state,
            offset: upload.offset,
          });
        const file = await open(placeOf(id), "r+");
        try {
          await file.write(data, 0, length, offset);
          // What is noted down outlives a power cut, and so must the piece.
          await file.datasync();
        } finally {
          await file.close();
        }
        database.transaction(() => {
          sql.insertChunk.run(id, index, length, sha256);
          sql.advance.run(length, now(), id);
        })();
        return statusOf(find(request));
      }),

    status: (request: ToolInput<Steps["status"]>): UploadStatus => statusOf(find(request)),

    /** Looks at the whole file and keeps it. */
    complete: (request: ToolInput<Steps["complete"]>): Promise<UploadStatus> =>
      inTurn(request.upload_id, async () => {
        const upload = find(request);
        if (upload.state !== "receiving") return statusOf(upload);
        if (upload.offset !== upload.total || manifestOf(upload) !== request.manifest_sha256)
          refuse("invalid_params", "The file did not arrive whole", { reason: "manifest_mismatch" });
        sql.setState.run({ id: upload.id, state: "processing", at: now(), result: null });
        await keep(upload);
        return statusOf(find(request));
      }),

    cancel: (request: ToolInput<Steps["cancel"]>): Promise<UploadStatus> =>
      inTurn(request.upload_id, async () => {
        const { id, state } = find(request);
        if (state === "receiving") await end(id, "canceled");
        return statusOf(find(request));
      }),

    async finish(request: ToolInput<Steps["finish"]>): Promise<UploadStatus> {
      const { operation_id, app_scope: owner = "", draft_id } = request;
      const upload_id = sql.begun.get(HERE.runtime, owner, operation_id)?.id ?? "";
      const place = { upload_id, draft_id };
      return inTurn(upload_id, async () => {
        const upload = find(place);
        // Each piece was checked when it came.
        if (upload.state === "receiving" && upload.offset === upload.total) await keep(upload);
        else if (upload.state === "receiving") await end(upload.id, "canceled");
        return statusOf(find(place));
      });
    },

    /** Gives up what has waited too long for its next piece. */
    async clean(): Promise<void> {
      const before = now() - WAIT_MS;
      for (const { id } of sql.silent.all(before)) await end(id, "expired");
      sql.forget.run(before);
    },
  };

  /** The digest of all that arrived, by its pieces. */
  function manifestOf({ id, total }: UploadRow): string {
    const hash = createHash("sha256").update(ATTACHMENT_MANIFEST_START);
    const size = Buffer.alloc(8);
    size.writeBigUInt64BE(BigInt(total));
    hash.update(size);
    for (const { chunk_index, length, sha256 } of sql.chunks.all(id)) {
      const place = Buffer.alloc(8);
      place.writeUInt32BE(chunk_index, 0);
      place.writeUInt32BE(length, 4);
      hash.update(place).update(sha256, "hex");
    }
    return hash.digest("hex");
  }
}
