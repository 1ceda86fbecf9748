/*
 * Gives an unpackaged run its own user data folder, named after a hash of the checkout's real
 * path, so the same checkout finds its data again.
 */
import { createHash } from "node:crypto";
import { realpathSync } from "node:fs";
import { resolve } from "node:path";
import type { HostApp } from "../host";
import { isMissingFileError, reportMainError } from "../process/errors";

/** Runs from the sources keep their data apart from an installed Mivo and from each other's. */
export function applyCheckoutUserData(
  app: Pick<HostApp, "packaged" | "appPath" | "path" | "setUserDataPath">,
): void {
  if (app.packaged) return;
  const checkout = realPath(app.appPath);
  // Windows paths that differ only in case must give one digest.
  const key = process.platform === "win32" ? checkout.toLowerCase() : checkout;
  const digest = createHash("sha256").update(key).digest("hex").slice(0, 8);
  app.setUserDataPath(`${app.path("userData")}-dev-${digest}`);
}

function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch (error) {
    // A missing path is expected and goes unreported; either way the absolute path, with links
    // unresolved, is used.
    if (!isMissingFileError(error)) reportMainError(error, { site: "main.user-data.resolve" });
    return resolve(path);
  }
}
