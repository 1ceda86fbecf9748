import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { BuildStatus } from "@mivo/shared/bridge/contract";
import { appRequests } from "@mivo/shared/bridge/requests/app";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import { isMissingFileError, reportMainError } from "../process/errors";
import { writeLogLine } from "../process/log";
import type { PageSource } from "../window/app-scheme";

const BUILD_ID_FILE = "build-id.txt";

/** The build that this process was started from. The build writes its id beside the page, too. */
export function readOwnBuildId(appPath: string): string {
  try {
    return readFileSync(join(appPath, "dist/main", BUILD_ID_FILE), "utf8").trim();
  } catch (error) {
    if (!isMissingFileError(error)) reportMainError(error, { site: "main.build-id" });
    return "";
  }
}

/** The build that the page's files come from, as they stand now; nothing when they do not say. */
export async function readWebBuildId(
  source: PageSource,
  fetchText: (url: string) => Promise<string>,
): Promise<string | undefined> {
  try {
    const text = await (source.kind === "dev"
      ? fetchText(new URL(BUILD_ID_FILE, source.url).href)
      : readFile(join(source.root, BUILD_ID_FILE), "utf8"));
    return text.trim() || undefined;
  } catch (error) {
    if (!isMissingFileError(error)) reportMainError(error, { site: "main.build-id" });
    return undefined;
  }
}

/** Tells the page whether the main process was started before the page was built anew. */
export function registerBuildStatusIpc(
  channels: HostChannels,
  buildId: string,
  readPageBuildId: () => Promise<string | undefined>,
): void {
  registerChannel(channels, appRequests.buildStatus, {
    async handle(): Promise<BuildStatus> {
      const pageBuildId = await readPageBuildId();
      if (pageBuildId === buildId) return "current";
      if (pageBuildId === undefined) {
        writeLogLine(
          "Mivo: the web app has no readable build id, so the main process build was not compared",
        );
        return "current";
      }
      writeLogLine(
        `Mivo: the main process (build ${buildId}) was built from other sources than the web app (build ${pageBuildId}); restart Mivo`,
      );
      return "stale";
    },
  });
}
