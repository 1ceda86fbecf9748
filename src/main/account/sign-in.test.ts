/*
 * Pins down how `readCallback` sorts requests by path, state, parameters and method, with "s" as
 * the expected state.
 */
import { expect, it } from "vitest";
import { readCallback } from "./sign-in";

// The state is compared before `error` is read, so a refusal under state "x" is invalid, not
// denied. "//" cannot be parsed even with a base.
it.each([
  ["the code", "/callback?state=s&code=c", { kind: "done", code: "c" }],
  ["a refusal by the person", "/callback?state=s&error=access_denied", { kind: "denied" }],
  [
    "an error of the service",
    "/callback?state=s&error=server_error",
    { kind: "failed", code: "server_error" },
  ],
  ["somebody else's code", "/callback?state=x&code=c", { kind: "invalid" }],
  ["somebody else's error", "/callback?state=x&error=access_denied", { kind: "invalid" }],
  ["a browser's request for an icon", "/favicon.ico", { kind: "invalid" }],
  ["no address at all", "//", { kind: "invalid" }],
])("reads %s from what comes back", (_name, url, result) => {
  expect(readCallback({ method: "GET", url }, "s")).toEqual(result);
});

// The same address succeeds with GET; only the method differs.
it("takes no code that a form brings", () => {
  expect(readCallback({ method: "POST", url: "/callback?state=s&code=c" }, "s")).toEqual({ kind: "invalid" });
});
