import { posix, win32 } from "node:path";
import type { BrowserEntry, BrowserRef } from "@mivo/shared/runtime/computer-use";
import { z } from "zod";
import type { HostWindow } from "../host";
import type { AuthorizeRequest, RunningApp } from "./driver";

export const BROWSER_ACCESS_LIMIT_MS = 120_000;
const WINDOW_CHECK_MS = 100;

/** How the driver describes a browser. */
export const BrowserResourceSchema = z.looseObject({
  pid: z.int().positive(),
  process_fingerprint: z.looseObject({ executable: z.string().optional() }).optional(),
});

/** A program's path in the one form under which it is remembered; null where it is none. */
function programKey(platform: NodeJS.Platform, path: string | undefined): string | null {
  const { isAbsolute, normalize } = platform === "win32" ? win32 : posix;
  if (path === undefined || !isAbsolute(path)) return null;
  return platform === "win32" ? normalize(path).toLowerCase() : normalize(path);
}

const keyOf = (platform: NodeJS.Platform, { bundleId, launchPath }: RunningApp): string | null =>
  platform === "darwin"
    ? (bundleId ?? null)
    : programKey(platform, platform === "win32" ? bundleId : launchPath);

/** The one name that the running programs of a key have. */
function runningName(platform: NodeJS.Platform, key: string, apps: readonly RunningApp[]): string | null {
  const names = apps
    .filter((app) => keyOf(platform, app) === key)
    .map(({ name }) => name.trim())
    .filter(Boolean);
  const [name, ...others] = new Set(names);
  return name !== undefined && others.length === 0 ? name : null;
}

/** Which browser the driver means; null where that cannot be told for sure. */
export function identifyBrowser(
  platform: NodeJS.Platform,
  { resourceJson }: Pick<AuthorizeRequest, "resourceJson">,
  apps: readonly RunningApp[],
): BrowserRef | null {
  const resource = BrowserResourceSchema.safeParse(JSON.parse(resourceJson)).data;
  if (!resource) return null;
  if (platform === "darwin") {
    const [app, ...others] = apps.filter(({ pid }) => pid === resource.pid);
    const isSure = others.length === 0 && app?.bundleId && app.name.trim() !== "";
    return isSure ? { key: app.bundleId as string, name: app.name } : null;
  }
  const key = programKey(platform, resource.process_fingerprint?.executable);
  if (key === null) return null;
  const { parse } = platform === "win32" ? win32 : posix;
  return { key, name: runningName(platform, key, apps) ?? parse(key).name };
}

/** A remembered browser with a name that people know. */
export const describeBrowser = (
  platform: NodeJS.Platform,
  remembered: BrowserEntry,
  apps: readonly RunningApp[],
): BrowserRef =>
  typeof remembered === "string"
    ? { key: remembered, name: runningName(platform, remembered, apps) ?? remembered }
    : remembered;

interface BrowserQuestion {
  readonly window: () => HostWindow | undefined;
  readonly signal: AbortSignal;
  readonly expiresUnixMs: number;
  readonly show: (window: HostWindow, signal: AbortSignal) => Promise<boolean>;
}

/** Puts the question to the person, as soon as there is a window for it. Without an answer in time it is a no. */
export async function askBrowserAccess({
  window,
  signal,
  expiresUnixMs,
  show,
}: BrowserQuestion): Promise<boolean> {
  const leftMs = Math.min(expiresUnixMs - Date.now(), BROWSER_ACCESS_LIMIT_MS);
  if (signal.aborted || leftMs <= 0) return false;
  const over = new AbortController();
  const end = () => over.abort();
  const timer = setTimeout(end, leftMs);
  signal.addEventListener("abort", end, { once: true });
  const ended = new Promise<false>((resolve) => {
    over.signal.addEventListener("abort", () => resolve(false), { once: true });
  });
  const ask = async (): Promise<boolean> => {
    while (!over.signal.aborted) {
      const found = window();
      if (found) return (await show(found, over.signal)) && !over.signal.aborted;
      await new Promise((resolve) => setTimeout(resolve, WINDOW_CHECK_MS));
    }
    return false;
  };
  try {
    return await Promise.race([ask(), ended]);
  } finally {
    clearTimeout(timer);
    signal.removeEventListener("abort", end);
    end();
  }
}
