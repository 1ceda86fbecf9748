import { createHash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { Readable, Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { DownloadedFile, HostUpdater, UpdaterEvents, UpdaterSettings } from "../../../../src/main/host";
import { createEmitter } from "../events";

/**
 * What a feed serves as `<channel>-<platform>.json` beside its files, the installer first. The platform is
 * Node's name for it: "linux", "darwin", "win32".
 */
interface UpdateFeed {
  readonly version: string;
  readonly files: readonly { readonly url: string; readonly size: number; readonly sha512: string }[];
}

interface UpdaterParts {
  readonly version: string;
  /** Where downloads are kept; files of earlier updates are removed from it. */
  readonly folder: () => string;
  readonly fetch: (url: string) => Promise<Response>;
  /** Hands the installer to the system and quits. */
  readonly install: (installer: string) => void;
}

/** A failure as the application tells them apart: by a code, or by the server's answer. */
function failure(message: string, details: { code?: string; statusCode?: number; cause?: unknown }): Error {
  return Object.assign(new Error(message), details);
}

export function createUpdater({ version, folder, fetch, install }: UpdaterParts): HostUpdater {
  const events = createEmitter<UpdaterEvents>();
  let settings: UpdaterSettings = {};
  let found: UpdateFeed | null = null;
  let installer: string | null = null;

  const address = (name: string) => new URL(name, `${settings.feedUrl?.replace(/\/$/, "")}/`).href;

  const get = async (url: string): Promise<Response> => {
    let response: Response;
    try {
      response = await fetch(url);
    } catch (cause) {
      const { code } = ((cause as Error).cause ?? {}) as NodeJS.ErrnoException;
      throw failure(`${url} cannot be reached`, { cause, ...(code ? { code } : {}) });
    }
    if (response.ok) return response;
    const statusCode = response.status;
    throw failure(`Cannot download "${url}", status ${statusCode}`, { statusCode });
  };

  const downloadFile = async ({ url, size, sha512 }: UpdateFeed["files"][number]): Promise<string> => {
    const path = join(folder(), basename(new URL(address(url)).pathname));
    const partial = `${path}.partial`;
    const hash = createHash("sha512");
    let received = 0;
    const measure = new Transform({
      transform(chunk: Buffer, _encoding, done) {
        hash.update(chunk);
        received += chunk.length;
        done(received > size ? failure(`${url} is too long`, MISMATCH) : null, chunk);
      },
    });
    const { body } = await get(address(url));
    await pipeline(
      body ? Readable.fromWeb(body as never) : Readable.from([]),
      measure,
      createWriteStream(partial),
    );
    if (received !== size || hash.digest("base64") !== sha512)
      throw failure(`${url} is not the file that the feed names`, MISMATCH);
    await rename(partial, path);
    return path;
  };

  return {
    on: events.on,
    configure(changed) {
      settings = { ...settings, ...changed };
    },
    async check() {
      const response = await get(address(`${settings.channel ?? "latest"}-${process.platform}.json`));
      found = (await response.json()) as UpdateFeed;
      const order = compareVersions(found.version, version);
      if (order > 0 || (order < 0 && settings.allowDowngrade)) events.emit("update-available", found.version);
      else events.emit("update-not-available");
    },
    async download() {
      if (!found) throw new Error("Nothing was found to download");
      await rm(folder(), { recursive: true, force: true });
      await mkdir(folder(), { recursive: true });
      const downloaded: DownloadedFile[] = [];
      for (const file of found.files)
        downloaded.push({ path: await downloadFile(file), sha512: file.sha512 });
      installer = downloaded[0]?.path ?? null;
      return downloaded;
    },
    quitAndInstall() {
      if (installer) install(installer);
      else events.emit("error", new Error("Nothing was downloaded to install"));
    },
  };
}

const MISMATCH = { code: "ERR_CHECKSUM_MISMATCH" };

/** Orders versions as software does: numbers by their value, and a finished version after its drafts. */
export function compareVersions(a: string, b: string): number {
  const [numbersA = "", draftA] = split(a);
  const [numbersB = "", draftB] = split(b);
  const byNumbers = compareParts(numbersA, numbersB);
  if (byNumbers !== 0 || draftA === draftB) return byNumbers;
  if (draftA === undefined) return 1;
  return draftB === undefined ? -1 : compareParts(draftA, draftB);
}

/** "1.2.3-beta.4+build" into "1.2.3" and "beta.4". */
function split(version: string): readonly string[] {
  const [text = ""] = version.split("+");
  const dash = text.indexOf("-");
  return dash < 0 ? [text] : [text.slice(0, dash), text.slice(dash + 1)];
}

const compareParts = (a: string, b: string) => a.localeCompare(b, "en", { numeric: true });
