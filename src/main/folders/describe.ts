/*
 * Looks at paths on disk and turns the outcome into replies for the page. Failures that are to be
 * expected, such as a missing folder, become plain refusals, while unexpected ones are also
 * reported.
 */
import { readdir, stat } from "node:fs/promises";
import type { PickDocumentsReply } from "@mivo/shared/bridge/folders";
import { isUnsafeWindowsPath } from "@mivo/shared/bridge/local-path";
import { isMissingFileError, type MainReportContext, reportMainError } from "../process/errors";
import { assertLocalPath, NetworkFolderError } from "./links";

export interface FolderRefusal {
  readonly ok: false;
  readonly error: "invalid" | "not_folder" | "unreadable";
  /** The failure was reported already. */
  readonly reported?: true;
}

/** A folder with the number of files directly in it. */
type FolderDescription = { readonly ok: true; readonly fileCount: number } | FolderRefusal;

const UNREADABLE = { ok: false, error: "unreadable" } as const;

export function reportedAsUnreadable(error: unknown, site: MainReportContext["site"]): FolderRefusal {
  reportMainError(error, { site });
  return { ...UNREADABLE, reported: true };
}

export async function statFolder(path: string): Promise<FolderDescription> {
  // Comes before stat, so the file system is not asked about such a path.
  if (isUnsafeWindowsPath(path, process.platform)) return UNREADABLE;
  try {
    if (!(await stat(path)).isDirectory()) return { ok: false, error: "not_folder" };
  } catch (error) {
    return isMissingFileError(error) ? UNREADABLE : reportedAsUnreadable(error, "main.folder.stat");
  }
  try {
    const entries = await readdir(path, { withFileTypes: true });
    // Subfolders and links are not counted: three files beside one subfolder give 3.
    return { ok: true, fileCount: entries.filter((entry) => entry.isFile()).length };
  } catch (error) {
    return reportedAsUnreadable(error, "main.folder.read");
  }
}

/** What the page hears of the files and folders that a person chose. */
export async function describePickedPaths(paths: readonly string[]): Promise<PickDocumentsReply> {
  try {
    // One path that fails makes the whole reply "unreadable"; otherwise the documents keep the
    // order in which they were chosen.
    const [first, ...rest] = await Promise.all(paths.map(describePath));
    // An empty choice gives null, so a successful reply has at least one document.
    return first ? { ok: true, documents: [first, ...rest] } : null;
  } catch (error) {
    if (!(error instanceof NetworkFolderError)) reportMainError(error, { site: "main.documents.kind" });
    return UNREADABLE;
  }
}

async function describePath(path: string) {
  // Must come before stat, so that a path refused here is not looked up.
  assertLocalPath(path);
  return { path, kind: (await stat(path)).isDirectory() ? "folder" : "file" } as const;
}
