import { isAppPageUrl } from "../app/page-url";
import type { HostPermissions } from "../host";

/** The app's own page, under no other name. */
export function isOwnAppPage(url: string): boolean {
  if (!isAppPageUrl(url)) return false;
  const { username, password } = new URL(url);
  return username === "" && password === "";
}

/** The page may write to the clipboard and listen to the microphone; everything else is denied to everybody. */
export function denyAllPermissions(permissions: HostPermissions): void {
  permissions.setRequestHandler(({ permission, requestingUrl, isMainFrame, mediaTypes }) => {
    if (!isOwnAppPage(requestingUrl)) return false;
    if (permission === "clipboard-sanitized-write") return true;
    return permission === "media" && isMainFrame && mediaTypes.length === 1 && mediaTypes[0] === "audio";
  });
  permissions.setCheckHandler(({ permission, requestingOrigin, requestingUrl, isMainFrame, mediaType }) => {
    if (!isOwnAppPage(requestingOrigin) || !isOwnAppPage(requestingUrl)) return false;
    if (permission === "clipboard-sanitized-write") return true;
    return permission === "media" && isMainFrame && mediaType === "audio";
  });
}
