import { execFile } from "node:child_process";
import { readFile, realpath } from "node:fs/promises";
import { promisify } from "node:util";
import { isWithin } from "./work-folders";

const NETWORK_FILE_SYSTEMS =
  /^(?:nfs\d?|cifs|smb\d?|smbfs|afpfs|afs|ceph|glusterfs|webdav|davfs|9p|ncpfs|fuse\.(?:sshfs|s3fs|rclone|davfs\w*|glusterfs|smbnetfs|gvfsd-fuse))$/;

interface Mount {
  readonly folder: string;
  readonly type: string;
}

/** Reads Linux's /proc/self/mounts. */
export const readLinuxMounts = (text: string): readonly Mount[] =>
  text
    .split("\n")
    .map((line) => line.split(" "))
    .map(([, folder = "", type = ""]) => ({
      folder: folder.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8))),
      type,
    }));

/** Reads what macOS' `mount` prints: "//ada@host/share on /Volumes/share (smbfs, nodev)". */
export const readMacMounts = (text: string): readonly Mount[] =>
  [...text.matchAll(/ on (\/.*) \((\w+)/g)].map(([, folder = "", type = ""]) => ({ folder, type }));

/** Whether a real path lies on another computer. */
export function isOnNetwork(path: string, mounts: readonly Mount[]): boolean {
  const around = mounts.filter(({ folder }) => folder !== "" && isWithin(folder, path));
  // The innermost mount counts, and of several at one place the last.
  const longest = Math.max(...around.map(({ folder }) => folder.length));
  const mount = around.findLast(({ folder }) => folder.length === longest);
  return mount !== undefined && NETWORK_FILE_SYSTEMS.test(mount.type);
}

/** False also for a folder that is not there. */
export async function isNetworkFolder(folder: string): Promise<boolean> {
  try {
    const path = await realpath(folder);
    switch (process.platform) {
      case "win32":
        // A drive letter that stands for a share has the share's own address as its real path.
        return path.startsWith("\\\\") && !path.startsWith("\\\\?\\");
      case "darwin":
        return isOnNetwork(path, readMacMounts((await promisify(execFile)("/sbin/mount")).stdout));
      default:
        return isOnNetwork(path, readLinuxMounts(await readFile("/proc/self/mounts", "utf8")));
    }
  } catch {
    return false;
  }
}
