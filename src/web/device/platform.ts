import { isUnsafeWindowsPath } from "@mivo/shared/bridge/local-path";

export const isWindowsPlatform = (): boolean => navigator.userAgent.includes("Windows");

export const isMac = (): boolean => /Macintosh|Mac OS X/.test(navigator.userAgent);

/** Whether a command can be opened in a terminal; on Windows the page copies it first, for the person to paste. */
export const isDesktopPlatform = (): boolean => isWindowsPlatform() || isMac();

export const isUnsafeLocalPath = (path: string): boolean =>
  isUnsafeWindowsPath(path, isWindowsPlatform() ? "win32" : "linux");

/** Whose window controls the page makes room for or draws; "none" in a browser. */
export type WindowPlatform = "macos" | "windows" | "none";

export function windowControlsStyle(isOnMac: boolean, hasWindowControls: boolean): WindowPlatform {
  if (!hasWindowControls) return "none";
  // Linux gets the caption buttons of Windows.
  return isOnMac ? "macos" : "windows";
}
