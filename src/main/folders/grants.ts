/*
 * Turns a folder that a person chose into one that the Runtime accepts. The path is checked,
 * resolved to its real place and described, and only then signed with the key and sent to the
 * Runtime. Picked folders and the documents folder share this way and differ in the source named
 * in the proof and in how failures are told. Refusals of the path come back as values, while a
 * failed grant is thrown, so the callers of grantFolder must catch it.
 */
import { mkdir } from "node:fs/promises";
import { isAbsolute, relative } from "node:path";
import { folderProof, GRANT_KEY_FILE } from "@mivo/node/folder-proof";
import type { DocumentsFolderReply, FolderReply } from "@mivo/shared/bridge/folders";
import { isUnsafeWindowsPath } from "@mivo/shared/bridge/local-path";
import { folderRequests } from "@mivo/shared/bridge/requests/folders";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import { isMissingFileError, reportMainError } from "../process/errors";
import { refreshMachinePolicy } from "../runtime/machine-policy";
import { type FolderRefusal, reportedAsUnreadable, statFolder } from "./describe";
import { ensureGrantKey } from "./grant-key";
import { NetworkFolderError, resolveLocalPath, walkSymlinks } from "./links";

// The Runtime works in a folder only when it has proof that the person chose it on this computer.

/** Grants a folder and gives it as the Runtime names it; fails when the Runtime does not take it. */
type GrantWorkspace = (source: "picker" | "documents", folder: string) => Promise<string>;

export const createWorkspaceGrant =
  (runtimeDirectory: string, tools: RuntimeCaller, rootsReloaded: () => void): GrantWorkspace =>
  async (source, folder) => {
    // The key is fetched for each grant, so once the file has been repaired or removed the next
    // try can succeed without a restart.
    const key = await ensureGrantKey(runtimeDirectory).catch((cause) => {
      const advice = `Repair or remove ${GRANT_KEY_FILE} in the app Runtime directory, then retry the folder selection`;
      throw new Error(advice, { cause });
    });
    // The same object is signed and sent, because the Runtime can check the proof only against the
    // exact source, folder and time that went into it.
    const chosen = { source, folder, at: Date.now() };
    const proof = folderProof(key, chosen).toString("hex");
    const result = await tools.call(folderTools.workspace_grant, { ...chosen, proof });
    if (!result.ok) throw new Error("Runtime refused the verified folder", { cause: result.cause });
    const granted = result.data.folder;
    // relative gives "" when both paths name the same place, so a trailing slash does no harm. For
    // "/a/b" and "/" it gives "../..", and the grant fails.
    if (relative(folder, granted) !== "") throw new Error("Runtime returned another folder");
    // Comes after the check above, so an answer for another folder does not set off a reload.
    if (result.data.changed) rootsReloaded();
    return granted;
  };

type GrantedFolder =
  { readonly ok: true; readonly folder: string; readonly fileCount: number } | FolderRefusal;

/** Looks closely at a folder and grants it as what it really is. Fails only when the grant does. */
export async function grantFolder(
  path: string,
  allowRuntime: (folder: string) => Promise<string>,
): Promise<GrantedFolder> {
  const invalid = { ok: false, error: "invalid" } as const;
  if (isUnsafeWindowsPath(path, process.platform)) return invalid;
  // A relative path would depend on the working directory of this process, not on what the person
  // chose.
  if (!isAbsolute(path)) {
    reportMainError(new Error("A folder to grant has no absolute path"), {
      site: "main.folder.grant.request",
    });
    return { ...invalid, reported: true };
  }
  let folder: string;
  try {
    // From here on only the resolved folder is used, so what is described is also what gets
    // granted: a link to "plans" is granted as "plans".
    folder = await resolveLocalPath(path);
  } catch (error) {
    if (error instanceof NetworkFolderError) return invalid;
    // A folder that is gone is an ordinary answer and is not reported.
    if (isMissingFileError(error)) return { ok: false, error: "unreadable" };
    return reportedAsUnreadable(error, "main.folder.grant.resolve");
  }
  const description = await statFolder(folder);
  // Stops before the grant, so a file or an unreadable folder is never sent to the Runtime.
  if (!description.ok) return description;
  // The reply carries the Runtime's name for the folder, with the count taken just before.
  return { ok: true, folder: await allowRuntime(folder), fileCount: description.fileCount };
}

interface FolderGrantsOptions {
  readonly channels: HostChannels;
  readonly tools: RuntimeCaller;
  readonly runtimeDirectory: string;
  /** The Runtime works in other folders than before. */
  readonly rootsReloaded: () => void;
  /** The system's folder for documents, or "". */
  readonly documents: () => string;
}

/** Serves what needs a grant, and gives the grant of a folder that the person picked. */
export function wireFolderGrants(
  options: FolderGrantsOptions,
): (path: string) => Promise<NonNullable<FolderReply>> {
  const { channels, tools, documents } = options;
  const grant = createWorkspaceGrant(options.runtimeDirectory, tools, options.rootsReloaded);
  registerDocumentsFolderIpc(channels, documents, (folder) => grant("documents", folder));
  registerAllowYoloIpc(channels, tools);
  return async (path) => {
    try {
      const granted = await grantFolder(path, (folder) => grant("picker", folder));
      // A refusal goes on unchanged, together with its mark of having been reported.
      return granted.ok ? { path: granted.folder, fileCount: granted.fileCount } : granted;
    } catch (error) {
      // What is caught here comes mostly from the key or the Runtime, as grantFolder answers for
      // the path itself.
      return reportedAsUnreadable(error, "main.folder.grant");
    }
  };
}

function registerDocumentsFolderIpc(
  channels: HostChannels,
  documents: () => string,
  allowRuntime: (folder: string) => Promise<string>,
): void {
  const unavailable = { ok: false, error: "unavailable" } as const;
  const readPath = () => {
    try {
      return documents();
    } catch (error) {
      reportMainError(error, { site: "main.documents" });
      // A failed lookup is reported and then treated like having no documents folder.
      return "";
    }
  };
  registerChannel(channels, folderRequests.documentsFolder, {
    async handle(): Promise<DocumentsFolderReply> {
      const path = readPath();
      if (!path) return unavailable;
      try {
        // Must come before mkdir, so that no folder is made at a path that is refused here.
        await walkSymlinks(path);
        // With recursive set, a folder that already exists is no error, so the request can be
        // repeated.
        await mkdir(path, { recursive: true });
        const granted = await grantFolder(path, allowRuntime);
        // The page hears only "unavailable", whatever the reason for the refusal was.
        return granted.ok ? { ok: true, folder: granted.folder } : unavailable;
      } catch (error) {
        // A documents folder on the network is an expected case, so it is refused without a
        // report.
        if (!(error instanceof NetworkFolderError)) reportMainError(error, { site: "main.documents.grant" });
        return unavailable;
      }
    },
  });
}

/** The page has changed whether coworkers may work without asking; the Runtime reads that anew. */
function registerAllowYoloIpc(channels: HostChannels, tools: RuntimeCaller): void {
  registerChannel(channels, folderRequests.allowYolo, { handle: () => refreshMachinePolicy(tools) });
}
