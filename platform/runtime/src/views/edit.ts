import { constants } from "node:fs";
import { access, lstat, open } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { digestOf } from "@mivo/node/digest";
import { inFolder } from "@mivo/node/real-folder";
import { replaceFile } from "@mivo/node/replace-file";
import {
  type EditPublishReply,
  type EditRefusal,
  type EditSnapshot,
  type EditSnapshotReply,
  MAX_EDIT_BYTES,
} from "@mivo/shared/runtime/views";
import { decodeUtf8 } from "@mivo/shared/values/utf8";
import type { WorkFolders } from "../folders/work-folders";
import { findViewFile, readViewFile, ViewFailure } from "./files";
import type { ViewTarget } from "./mount-ids";

class EditRefused extends Error {
  readonly reason: EditRefusal;

  constructor(reason: EditRefusal) {
    super(`The file cannot be edited: ${reason}`);
    this.reason = reason;
  }
}

const refusalOf = (error: unknown): EditRefusal => {
  if (error instanceof EditRefused || error instanceof ViewFailure) return error.reason;
  throw error;
};

function lineEndingOf(text: string): EditSnapshot["line_ending"] {
  const found = new Set(text.match(/\r\n|\r|\n/g));
  if (found.size > 1) throw new EditRefused("unsupported_line_endings");
  const [ending] = found;
  if (ending === undefined) return "none";
  return ending === "\n" ? "lf" : ending === "\r" ? "cr" : "crlf";
}

function snapshotOf(content: Buffer): EditSnapshot {
  if (content.length > MAX_EDIT_BYTES) throw new EditRefused("too_large");
  let text: string;
  try {
    text = decodeUtf8(content);
  } catch {
    throw new EditRefused("unsupported_encoding");
  }
  return {
    text_base64: content.toString("base64"),
    version: digestOf(content),
    bytes: content.length,
    line_ending: lineEndingOf(text),
    bom: text.startsWith("\ufeff"),
  };
}

/** Finds a file that can be replaced by another one without anybody losing something. */
async function findEditable(folders: WorkFolders, { root, entry }: ViewTarget): Promise<string> {
  if (!/\.md$/i.test(entry)) throw new EditRefused("unsupported_type");
  const path = await findViewFile(folders, root, entry);
  const isLink = (await lstat(join(root, entry))).isSymbolicLink();
  const { nlink, uid } = await lstat(path);
  const isWritable = await access(path, constants.W_OK).then(
    () => true,
    () => false,
  );
  if (isLink || nlink > 1 || !isWritable || (process.getuid?.() ?? uid) !== uid)
    throw new EditRefused("unsupported_file");
  return path;
}

export async function readSnapshot(folders: WorkFolders, target: ViewTarget): Promise<EditSnapshotReply> {
  try {
    return { state: "ready", snapshot: snapshotOf(await readViewFile(await findEditable(folders, target))) };
  } catch (error) {
    return { state: "unavailable", reason: refusalOf(error) };
  }
}

/** Replaces the file as a whole, if it still is the one that the text was made from. */
export async function publishText(
  folders: WorkFolders,
  target: ViewTarget,
  version: string,
  content: Buffer,
): Promise<EditPublishReply> {
  let path: string;
  let snapshot: EditSnapshot;
  try {
    snapshot = snapshotOf(content);
    path = await findEditable(folders, target);
    const current = digestOf(await readViewFile(path));
    if (current === snapshot.version) return { state: "saved", written: false, snapshot };
    if (current !== version) throw new EditRefused("changed");
  } catch (error) {
    return { state: "refused", reason: refusalOf(error) };
  }

  let written: bigint | undefined;
  try {
    const { mode } = await lstat(path);
    const isReplaced = await inFolder(dirname(path), (folder) =>
      replaceFile(join(folder, basename(path)), content, {
        mode: mode & 0o777,
        async mayReplace(ready) {
          written = (await lstat(ready, { bigint: true })).ino;
          // Writing took its time; a coworker may have been quicker.
          return digestOf(await readViewFile(path)) === version;
        },
      }),
    );
    if (!isReplaced) return { state: "refused", reason: "changed" };
  } catch {
    return { state: "refused", reason: "publish_failed" };
  }

  const now = await lstat(path, { bigint: true }).catch(() => null);
  if (now?.ino !== written) return { state: "unconfirmed", reason: "replaced_after_publish" };
  if (!(await syncFolder(dirname(path)))) return { state: "unconfirmed", reason: "not_durable" };
  return { state: "saved", written: true, snapshot };
}

/** Makes sure that the new file is the one found after a power cut. Windows sees to that by itself. */
async function syncFolder(folder: string): Promise<boolean> {
  if (process.platform === "win32") return true;
  try {
    const handle = await open(folder, "r");
    try {
      await handle.sync();
    } finally {
      await handle.close();
    }
    return true;
  } catch {
    return false;
  }
}
