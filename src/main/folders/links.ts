import type { Stats } from "node:fs";
import { lstat, readlink, realpath } from "node:fs/promises";
import { win32 } from "node:path";
import { isUnsafeWindowsPath } from "@mivo/shared/bridge/local-path";
import { isMissingFileError } from "../process/errors";

// Mivo works in folders of this computer only. On Windows merely looking at a path can sign the person in at another
// computer, so each step of a path is judged before it is taken.

export class NetworkFolderError extends Error {
  readonly code = "forbidden";
  constructor() {
    super("network folders are not supported");
  }
}

export interface PathServices {
  readonly platform: NodeJS.Platform;
  readonly realpath: (path: string) => Promise<string>;
  readonly lstat: (path: string) => Promise<Pick<Stats, "isSymbolicLink">>;
  readonly readlink: (path: string) => Promise<string>;
}

const PATH_SERVICES: PathServices = { platform: process.platform, realpath, lstat, readlink };

const MAX_LINKS = 40;

export function assertLocalPath(path: string, platform: NodeJS.Platform = process.platform): void {
  if (isUnsafeWindowsPath(path, platform)) throw new NetworkFolderError();
}

/** Fails when a path leads away from this computer, also through links. One that does not exist passes. */
export async function walkSymlinks(
  path: string,
  services: PathServices = PATH_SERVICES,
  depth = 0,
): Promise<void> {
  const { platform } = services;
  assertLocalPath(path, platform);
  // Elsewhere a path reaches only what is mounted, and its real path tells the rest.
  if (platform !== "win32") return;
  if (depth === MAX_LINKS) throw Object.assign(new Error("too many symbolic links"), { code: "ELOOP" });

  const absolute = win32.resolve(path);
  assertLocalPath(absolute, platform);
  const { root } = win32.parse(absolute);
  const parts = absolute.slice(root.length).split("\\").filter(Boolean);
  let folder = root;
  for (const [index, part] of parts.entries()) {
    const step = win32.join(folder, part);
    const target = await linkTarget(step, services);
    if (target === "missing") return;
    if (target !== null) {
      assertLocalPath(target.path, platform);
      const rest = parts.slice(index + 1);
      return walkSymlinks(win32.resolve(folder, target.path, ...rest), services, depth + 1);
    }
    folder = step;
  }
}

async function linkTarget(
  path: string,
  { lstat, readlink }: PathServices,
): Promise<{ readonly path: string } | null | "missing"> {
  try {
    return (await lstat(path)).isSymbolicLink() ? { path: await readlink(path) } : null;
  } catch (error) {
    if (isMissingFileError(error)) return "missing";
    throw error;
  }
}

/** The real path of something on this computer. */
export async function resolveLocalPath(
  path: string,
  services: PathServices = PATH_SERVICES,
): Promise<string> {
  await walkSymlinks(path, services);
  const real = await services.realpath(services.platform === "win32" ? win32.resolve(path) : path);
  assertLocalPath(real, services.platform);
  return real;
}
