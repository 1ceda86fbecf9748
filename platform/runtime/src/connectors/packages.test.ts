import { expect, it } from "vitest";
import { readSetupFailure } from "./packages";

it.each([
  [
    "npm error 403 403 Forbidden - GET https://packages.example/greeter",
    { kind: "blocked", hosts: ["packages.example"] },
  ],
  ["npm error 407 Proxy Authentication Required", { kind: "proxy_auth" }],
  ["npm error code SELF_SIGNED_CERT_IN_CHAIN", { kind: "certificate" }],
  ["npm error request failed, reason: getaddrinfo ENOTFOUND packages.example", { kind: "offline" }],
  ["npm error code E404", { kind: "other" }],
])("reads from %j why a package could not be installed", (diagnostic, cause) => {
  expect(readSetupFailure(diagnostic)).toEqual({ cause, diagnostic });
});
