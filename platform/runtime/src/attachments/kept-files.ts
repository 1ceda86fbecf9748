import { createHash } from "node:crypto";
import { constants, createReadStream, existsSync } from "node:fs";
import { copyFile, mkdir, open, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { type AttachmentKind, ImageMediaTypeSchema } from "@mivo/shared/runtime/protocol/attachments";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import type { Database } from "better-sqlite3";
import { refuse } from "../refusal";
import { exhaustedResource } from "../store/exhausted-resource";
import { CONTENT_BYTES, contentOf, fitsMediaType } from "./kinds";
import { jpegOfHeic } from "./phone-photo";
import { preparePicture } from "./pictures";

export interface KeptFile {
  readonly id: string;
  readonly kind: AttachmentKind;
  readonly media_type: string;
  /** Of what is shown: a picture may be kept in a smaller copy too. */
  readonly bytes: number;
  readonly width: number | null;
  readonly height: number | null;
  readonly name: string;
}

/** A file that has arrived but is not looked at yet. */
interface ArrivedFile {
  readonly path: string;
  readonly name: string;
  readonly media_type: string;
}

/** How long a file that nothing refers to stays, in case its draft is not stored yet. */
const UNUSED_MS = 24 * 60 * 60_000;
/** The parts of an attachment's folder. */
const ORIGINAL = "original";
const SHOWN = "shown";
const PREVIEW = "preview.jpg";

export type KeptFiles = ReturnType<typeof createKeptFiles>;

/** The files that people gave to their coworkers, each in a folder of its own. */
export function createKeptFiles(database: Database, root: string, now: () => number) {
  const sql = {
    find: database.prepare<[string], KeptFile>(
      "SELECT id, kind, media_type, bytes, width, height, name FROM attachments WHERE id = ?",
    ),
    same: database.prepare<[string], { id: string }>("SELECT id FROM attachments WHERE sha256 = ?"),
    touch: database.prepare("UPDATE attachments SET uploaded_at = ? WHERE id = ?"),
    insert: database.prepare(
      `INSERT INTO attachments (id, sha256, kind, media_type, bytes, width, height, name, created_at, uploaded_at)
       VALUES (@id, @sha256, @kind, @media_type, @bytes, @width, @height, @name, @at, @at)`,
    ),
    // Messages, and what waits for an AI app, mark theirs as referenced; a draft names them.
    removeUnused: database.prepare<[number], { id: string }>(
      `DELETE FROM attachments WHERE referenced = 0 AND uploaded_at < ? AND id NOT IN (
         SELECT attached.value ->> '$.uploaded.attachment_id'
         FROM app_records, json_each(value_json, '$.attachments') AS attached
         WHERE collection = 'drafts' AND value_json IS NOT NULL
           AND attached.value ->> '$.uploaded.attachment_id' IS NOT NULL)
       RETURNING id`,
    ),
  };
  const folderOf = (id: string) => join(root, id);

  /** Null where the attachment is gone. */
  const find = (id: string): KeptFile | null => sql.find.get(id) ?? null;
  const placeOf = ({ id }: KeptFile) => join(folderOf(id), ORIGINAL);
  function shownPlaceOf(file: KeptFile): string {
    const smaller = join(folderOf(file.id), SHOWN);
    return existsSync(smaller) ? smaller : placeOf(file);
  }

  /** No AI app takes a photo as phones store it: what is kept of it is a JPEG. */
  async function asJpeg(photo: ArrivedFile, folder: string): Promise<ArrivedFile> {
    const jpeg = await jpegOfHeic(photo.path).catch((error: unknown) =>
      exhaustedResource(error)
        ? Promise.reject(error)
        : refuse("invalid_params", "Pictures of this format cannot be read", {
            reason: "attachment_format_unsupported",
          }),
    );
    const path = join(folder, ORIGINAL);
    await writeFile(path, jpeg, { mode: 0o600 });
    return { ...photo, path };
  }

  async function describe({ path, name, media_type }: ArrivedFile, folder: string) {
    const content = contentOf(await startOf(path));
    if (!fitsMediaType(media_type, content)) refuseMismatch();
    const { size: bytes } = await stat(path);
    const image = ImageMediaTypeSchema.safeParse(content);
    if (!image.success)
      return { kind: "document", media_type, bytes, width: null, height: null, name } as const;
    const picture = await preparePicture(path, image.data, bytes).catch((error: unknown) =>
      exhaustedResource(error) ? Promise.reject(error) : refuseMismatch(),
    );
    const { smaller, preview, ...about } = picture;
    if (smaller) await writeFile(join(folder, SHOWN), smaller, { mode: 0o600 });
    await writeFile(join(folder, PREVIEW), preview, { mode: 0o600 });
    return { kind: "image", ...about, bytes: smaller?.length ?? bytes, name } as const;
  }

  return {
    find,

    /** Takes the file away from where it arrived. The same file under the same name is kept once. */
    async keep(file: ArrivedFile): Promise<KeptFile> {
      const sha256 = await digestOf(file);
      const known = () => {
        const same = sql.same.get(sha256)?.id;
        if (same === undefined) return null;
        sql.touch.run(now(), same);
        return find(same);
      };
      const earlier = known();
      if (earlier) {
        await rm(file.path, { force: true });
        return earlier;
      }
      const id = `att_${newUuidV7(now())}`;
      const folder = folderOf(id);
      await mkdir(folder, { recursive: true, mode: 0o700 });
      try {
        const isPhonePhoto = contentOf(await startOf(file.path)) === "image/heic";
        const keepable = isPhonePhoto ? await asJpeg(file, folder) : file;
        const kept: KeptFile = { id, ...(await describe(keepable, folder)) };
        await rename(keepable.path, placeOf(kept));
        await writeOut(folder);
        if (isPhonePhoto) await rm(file.path, { force: true });
        const meanwhile = known();
        if (!meanwhile) {
          sql.insert.run({ ...kept, sha256, at: now() });
          return kept;
        }
        await rm(folder, { recursive: true, force: true });
        return meanwhile;
      } catch (error) {
        await rm(folder, { recursive: true, force: true });
        throw error;
      }
    },

    /** What is shown of a picture, and what AI apps take of it. */
    shown: (file: KeptFile) => readFile(shownPlaceOf(file)),
    async shownPart(file: KeptFile, offset: number, length: number): Promise<Buffer> {
      const handle = await open(shownPlaceOf(file), "r");
      try {
        const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, offset);
        return buffer.subarray(0, bytesRead);
      } finally {
        await handle.close();
      }
    },
    preview: ({ id }: KeptFile) => readFile(join(folderOf(id), PREVIEW)),

    copyTo: (file: KeptFile, path: string) =>
      copyFile(placeOf(file), path, constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL),

    /** Removes the files that nothing refers to, and what a crash left of others. */
    async clean(): Promise<void> {
      const before = now() - UNUSED_MS;
      for (const { id } of sql.removeUnused.all(before))
        await rm(folderOf(id), { recursive: true, force: true });
      for (const id of existsSync(root) ? await readdir(root) : []) {
        if (!id.startsWith("att_") || find(id)) continue;
        const { mtimeMs } = await stat(folderOf(id));
        if (mtimeMs < before) await rm(folderOf(id), { recursive: true, force: true });
      }
    },
  };
}

const refuseMismatch = (): never =>
  refuse("invalid_params", "The file is not what it says it is", { reason: "attachment_type_mismatch" });

/** A draft that names the file outlives a power cut, and so must all that is kept of it. */
async function writeOut(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const handle = await open(join(folder, name), "r+");
    try {
      await handle.sync();
    } finally {
      await handle.close();
    }
  }
}

async function startOf(path: string): Promise<Buffer> {
  const handle = await open(path, "r");
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(CONTENT_BYTES), 0, CONTENT_BYTES, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await handle.close();
  }
}

async function digestOf({ path, name, media_type }: ArrivedFile): Promise<string> {
  const hash = createHash("sha256").update(JSON.stringify([name, media_type]));
  await pipeline(createReadStream(path), hash);
  return hash.digest("hex");
}
