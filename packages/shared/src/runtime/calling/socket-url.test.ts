/*
 * Pins that a plain-http scheme is rewritten only at the start of an address, never inside its
 * path.
 */
import { expect, it } from "vitest";
import { runtimeSocketUrl } from "./socket-url";

it.each([
  ["http://127.0.0.1:4123", "ws://127.0.0.1:4123/ws"],
  ["https://relay.example/http:/mcp", "https://relay.example/http:/ws"],
])("turns %s into the socket address %s", (url, socketUrl) => {
  expect(runtimeSocketUrl(url)).toBe(socketUrl);
});
