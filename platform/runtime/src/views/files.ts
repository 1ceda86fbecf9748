import type { Stats } from "node:fs";
import { type FileHandle, realpath, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { LiesElsewhere, openReal } from "@mivo/node/real-folder";
import { MAX_EDIT_BYTES, type ViewError } from "@mivo/shared/runtime/views";
import { leadsNowhere } from "../folders/own-folders";
import { isWithin, type WorkFolders } from "../folders/work-folders";
import type { ViewTarget } from "./mount-ids";

/** The largest page, note or table that is shown. */
const MAX_ENTRY_BYTES = MAX_EDIT_BYTES;
/** A folder on a network that is gone keeps whoever reads in it waiting. */
const READ_LIMIT_MS = 10_000;

/** Why a view cannot be shown; it reaches the page as a value. */
export class ViewFailure extends Error {
  readonly reason: ViewError;

  constructor(reason: ViewError) {
    super(`The view is unavailable: ${reason}`);
    this.reason = reason;
  }
}

export const isViewEntry = (entry: string): boolean => /\.(?:html|md|csv)$/i.test(entry);

const isPlainPath = (path: string): boolean =>
  path.split("/").every((name) => name !== "" && name !== "." && name !== "..") && !/[\\\0]/.test(path);

/** The real path of a file that a view may read: in its folder, and wherever links lead, still there. */
export async function findViewFile(folders: WorkFolders, root: string, path: string): Promise<string> {
  if (!isPlainPath(path)) throw new ViewFailure("outside_root");
  const folder = await realpath(root).catch(failAs("root_removed"));
  if (!folders.allows(folder)) throw new ViewFailure("root_removed");
  const file = await realpath(join(folder, path)).catch(failAs("not_found"));
  // The Runtime's own store may lie in a folder that the person chose.
  if (!isWithin(folder, file) || !folders.allows(dirname(file))) throw new ViewFailure("outside_root");
  return file;
}

const failAs = (reason: ViewError) => (error: unknown) => {
  if (error instanceof LiesElsewhere) throw new ViewFailure("outside_root");
  throw leadsNowhere(error) ? new ViewFailure(reason) : error;
};

/** Another text for each state of a file; one for all that are gone. */
export async function stampAt(path: string): Promise<string> {
  const stats = await stat(path).catch(() => null);
  return stats ? stampOf(stats) : "gone";
}

const stampOf = ({ ino, mtimeMs, size }: Stats): string => `${ino} ${mtimeMs} ${size}`;

interface OpenedFile {
  readonly handle: FileHandle;
  readonly size: number;
  readonly stamp: string;
}

/** Opens a file, by its real path, that can be read to its end, which a pipe or a device may not. */
export async function openViewFile(path: string, maxBytes: number): Promise<OpenedFile> {
  const handle = await openReal(path).catch(failAs("not_found"));
  try {
    const stats = await handle.stat();
    if (!stats.isFile()) throw new ViewFailure("not_found");
    if (stats.size > maxBytes) throw new ViewFailure("too_large");
    return { handle, size: stats.size, stamp: stampOf(stats) };
  } catch (error) {
    await handle.close();
    throw error;
  }
}

export async function readViewFile(path: string): Promise<Buffer> {
  const { handle } = await openViewFile(path, MAX_ENTRY_BYTES);
  try {
    const content = await handle.readFile();
    // It may have grown meanwhile.
    if (content.length > MAX_ENTRY_BYTES) throw new ViewFailure("too_large");
    return content;
  } finally {
    await handle.close();
  }
}

export const readEntry = async (folders: WorkFolders, { root, entry }: ViewTarget): Promise<Buffer> =>
  readViewFile(await findViewFile(folders, root, entry));

/** Fails the reading of a file that takes too long. */
export async function inTime<T>(reading: Promise<T>): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new ViewFailure("read_timeout")), READ_LIMIT_MS);
  });
  try {
    return await Promise.race([reading, late]);
  } finally {
    clearTimeout(timer);
  }
}
