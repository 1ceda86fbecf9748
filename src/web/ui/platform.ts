export const isWindowsPlatform = (): boolean => navigator.userAgent.includes("Windows");

export const isMac = (): boolean => /Macintosh|Mac OS X/.test(navigator.userAgent);

/** Whose window controls the page makes room for or draws; "none" in a browser. */
export type WindowPlatform = "macos" | "windows" | "none";

export function windowControlsStyle(isOnMac: boolean, hasWindowControls: boolean): WindowPlatform {
  if (!hasWindowControls) return "none";
  // Linux gets the caption buttons of Windows.
  return isOnMac ? "macos" : "windows";
}
