const DEVICE_NAMESPACE = /^(?:[\\/]{2}[?.]|[\\/]\?\?)[\\/]/;
const EXTENDED_DRIVE_PATH = /^[\\/]{2}\?[\\/][a-z]:[\\/]/i;
/** The system does not resolve ".." in an extended path, so trailing blanks and dots hide a parent folder. */
const PARENT_SEGMENT = /[\\/]\.\.[ .]*(?:[\\/]|$)/;
const NETWORK_SHARE = /^[\\/]{2}/;

/**
 * Whether a path could reach devices, other machines or parent folders through the ways that Windows writes
 * paths. `platform` is the one of the computer that holds the path, as Node names it.
 */
export function isUnsafeWindowsPath(path: string, platform: string): boolean {
  if (EXTENDED_DRIVE_PATH.test(path)) return PARENT_SEGMENT.test(path);
  return DEVICE_NAMESPACE.test(path) || (platform === "win32" && NETWORK_SHARE.test(path));
}
