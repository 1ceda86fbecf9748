import type { HostPermissions, MediaType, PermissionRequest } from "../../../../src/main/host";
import { ignoreGone, type Session } from "../browser/connection";

export interface Permissions extends HostPermissions {
  /** Settles what the pages of an origin may do, before the first of them is shown. */
  settle(browser: Session, origin: string, url: string): Promise<void>;
}

interface Known {
  /** Chromium's name for it. */
  readonly name: string;
  readonly permission: string;
  readonly mediaTypes: readonly MediaType[];
}

const KNOWN: readonly Known[] = [
  { name: "microphone", permission: "media", mediaTypes: ["audio"] },
  { name: "camera", permission: "media", mediaTypes: ["video"] },
  { name: "clipboard-write", permission: "clipboard-sanitized-write", mediaTypes: [] },
  { name: "clipboard-read", permission: "clipboard-read", mediaTypes: [] },
  { name: "notifications", permission: "notifications", mediaTypes: [] },
  { name: "geolocation", permission: "geolocation", mediaTypes: [] },
];

/**
 * Chromium cannot be made to ask at the moment of a request, so the handler is asked beforehand, once for
 * each permission and as the origin's main frame would ask. Frames inside it get nothing of this: they are
 * of other origins, to which the page does not pass its rights on.
 */
export function createPermissions(): Permissions {
  let decide: (request: PermissionRequest) => boolean = () => false;
  return {
    setRequestHandler(handler) {
      decide = handler;
    },
    // A check finds what the request handler has settled.
    setCheckHandler() {},
    async settle(browser, origin, requestingUrl) {
      await Promise.all(
        KNOWN.map(({ name, permission, mediaTypes }) => {
          const isGranted = decide({ permission, requestingUrl, isMainFrame: true, mediaTypes });
          const setting = isGranted ? "granted" : "denied";
          return browser.send("Browser.setPermission", { permission: { name }, setting, origin });
        }),
      ).catch(ignoreGone);
    },
  };
}
