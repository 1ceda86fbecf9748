import { expect, it } from "vitest";
import type { HostPermissions, PermissionCheck, PermissionRequest } from "../host";
import { denyAllPermissions } from "./permissions";

let mayUse: (request: PermissionRequest) => boolean = () => true;
let hasRight: (check: PermissionCheck) => boolean = () => true;
denyAllPermissions({
  setRequestHandler(handler) {
    mayUse = handler;
  },
  setCheckHandler(handler) {
    hasRight = handler;
  },
} satisfies HostPermissions);

const microphone: PermissionRequest = {
  permission: "media",
  requestingUrl: "mivo://app/",
  isMainFrame: true,
  mediaTypes: ["audio"],
};

it.each<[Partial<PermissionRequest>, boolean]>([
  [{}, true],
  [{ isMainFrame: false }, false],
  [{ mediaTypes: ["audio", "video"] }, false],
  [{ mediaTypes: ["video"] }, false],
  [{ mediaTypes: [] }, false],
  [{ requestingUrl: "https://app/" }, false],
  [{ requestingUrl: "mivo://other/" }, false],
  [{ requestingUrl: "mivo://me@app/" }, false],
  [{ permission: "clipboard-sanitized-write", isMainFrame: false, mediaTypes: [] }, true],
  [{ permission: "clipboard-sanitized-write", requestingUrl: "http://127.0.0.1:1/views/" }, false],
  [{ permission: "notifications" }, false],
  [{ permission: "geolocation" }, false],
])("answers a request with %j: %s", (change, granted) => {
  const request = { ...microphone, ...change };
  expect(mayUse(request)).toBe(granted);
  if (request.mediaTypes.length > 1) return;
  const check = { ...request, requestingOrigin: "mivo://app/", mediaType: request.mediaTypes[0] ?? null };
  expect(hasRight(check)).toBe(granted);
  expect(hasRight({ ...check, requestingOrigin: "https://elsewhere/" })).toBe(false);
});
