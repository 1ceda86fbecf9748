import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { createReadStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import type { DownloadedFile } from "../host";
import { CHECKSUM_MISMATCH } from "./failures";

/** Downloads wait in a folder that any program of the person can write to, perhaps for days. */
export async function assertUntouched({ path, sha512 }: DownloadedFile): Promise<void> {
  const hash = createHash("sha512");
  await pipeline(createReadStream(path), hash);
  if (hash.digest("base64") === sha512) return;
  throw Object.assign(new Error("The downloaded update was changed"), { code: CHECKSUM_MISMATCH });
}

/** Starts the installer of Windows, which waits for this process to end. Completes once it runs. */
export async function startWindowsInstaller(path: string): Promise<void> {
  const installer = spawn(path, ["--updated", "--force-run"], {
    detached: true,
    stdio: "ignore",
    windowsHide: true,
  });
  await once(installer, "spawn");
  installer.unref();
}
