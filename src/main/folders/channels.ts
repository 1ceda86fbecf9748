/*
 * Answers the page's requests to pick, drop, inspect and open folders and to pick documents.
 * Picked and dropped folders both end in grantPickedFolder, while inspecting only describes a
 * folder and grants nothing. Opening depends on lists fetched anew for each request, so a folder
 * opens only while it is on one of them.
 */
import type { FolderReply, OpenFolderReply, PickDocumentsReply } from "@mivo/shared/bridge/folders";
import { folderRequests } from "@mivo/shared/bridge/requests/folders";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { AccountRecords } from "../account/roots-database";
import { registerChannel } from "../app/request-channel";
import type { HostChannels, HostShell } from "../host";
import { type MainReportContext, reportMainError } from "../process/errors";
import { describePickedPaths, statFolder } from "./describe";
import type { Picker } from "./dialogs";
import { listScratchFolders } from "./scratch";

interface FolderChannelsOptions {
  readonly channels: HostChannels;
  readonly tools: RuntimeCaller;
  readonly runtimeDirectory: string;
  readonly database: Pick<AccountRecords, "networkFolder" | "openableFolders">;
  readonly picker: Picker;
  readonly shell: Pick<HostShell, "openPath">;
  /** Lets the Runtime work in a folder that the person picked or dropped. */
  readonly grantPickedFolder: (path: string) => Promise<NonNullable<FolderReply>>;
}

/** Serves what the page asks about folders and files of this computer. */
export function wireFolderChannels(options: FolderChannelsOptions): void {
  const { channels, tools, runtimeDirectory, database, picker, shell, grantPickedFolder } = options;
  // Makes the handler for a refused request: it reports the error under the given site and answers
  // "invalid".
  const refuse = (site: MainReportContext["site"]) => (error: unknown) => {
    reportMainError(error, { site });
    return { ok: false, error: "invalid" } as const;
  };

  registerChannel(channels, folderRequests.networkFolder, {
    refuse: () => false,
    handle: database.networkFolder,
  });
  registerChannel(channels, folderRequests.pickFolder, {
    refuse: refuse("main.folder.pick.request"),
    async handle(startPath): Promise<FolderReply> {
      const path = await picker.pickFolder(startPath);
      // A closed dialog gives null, which goes to the page without a grant.
      return path === null ? null : grantPickedFolder(path);
    },
  });
  registerChannel(channels, folderRequests.droppedFolder, {
    refuse: refuse("main.folder.pick.request"),
    // A script in the page could name any path, so the page must have been given this one before
    // it is granted.
    handle: async (path, { page }): Promise<FolderReply> =>
      page.hasBeenGiven(path) ? grantPickedFolder(path) : { ok: false, error: "invalid" },
  });
  registerChannel(channels, folderRequests.inspectFolder, {
    refuse: refuse("main.folder.inspect.request"),
    async handle(path): Promise<FolderReply> {
      const description = await statFolder(path);
      return description.ok ? { path, fileCount: description.fileCount } : description;
    },
  });
  registerChannel(channels, folderRequests.openFolder, {
    refuse: refuse("main.folder.open.request"),
    async handle(path): Promise<OpenFolderReply> {
      const lists = [database.openableFolders(), listScratchFolders(tools, runtimeDirectory)];
      // Paths are compared as exact text: with "/plans" on a list, "/plans/" is refused.
      const isOpenable = (await Promise.all(lists)).flat().includes(path);
      // Being on a list is not enough; a folder that counts as a network folder is refused as
      // well.
      if (!isOpenable || (await database.networkFolder(path))) return { ok: false, error: "refused" };
      return openInFileManager(path, shell);
    },
  });
  registerChannel(channels, folderRequests.pickDocuments, {
    handle: async (): Promise<PickDocumentsReply> => describePickedPaths(await picker.pickDocuments()),
  });
}

async function openInFileManager(
  path: string,
  { openPath }: Pick<HostShell, "openPath">,
): Promise<OpenFolderReply> {
  try {
    // openPath tells of a failure by resolving to a text, so a result that is not empty is turned
    // into an error and handled like a rejection.
    if (await openPath(path)) throw new Error("folder_open_failed");
    return { ok: true };
  } catch (error) {
    reportMainError(error, { site: "main.folder.open" });
    return { ok: false, error: "failed", reported: true };
  }
}
