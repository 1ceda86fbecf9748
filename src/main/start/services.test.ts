import { expect, it } from "vitest";
import { resolveServiceUrls } from "./services";

const PLATFORM = "--platform-url=";
const RELAY = "--relay-url=";

it.each([
  [
    "http://127.0.0.1:4817",
    "https://relay.example",
    {
      platform: "http://127.0.0.1:4817",
      relay: "https://relay.example",
      runtimeRelay: "wss://relay.example/runtime",
      organizationToken: false,
    },
  ],
  [
    "https://api.example/",
    "http://localhost:1",
    {
      platform: "https://api.example",
      relay: "http://localhost:1",
      runtimeRelay: "ws://localhost:1/runtime",
      organizationToken: true,
    },
  ],
])("takes %s and %s from the command line", (platform, relay, urls) => {
  const argv = ["mivo", ".", PLATFORM + platform, RELAY + relay];
  expect(resolveServiceUrls(argv, false)).toEqual({ ok: true, urls });
});

const INVALID =
  "--platform-url= is not an https URL or an http URL on 127.0.0.1, localhost or [::1], with no path.";

it.each<[readonly string[], string]>([
  [["--platform-url=http://localhost:1"], "--relay-url=<url> is missing."],
  [[], "--platform-url=<url> is missing; --relay-url=<url> is missing."],
  ...[
    "https://api.example/v1",
    "https://a:b@api.example",
    "https://api.example?x",
    "https://api.example#x",
    "http://api.example",
    "file:///",
    "",
  ].map((url): [readonly string[], string] => [[PLATFORM + url, `${RELAY}https://relay.example`], INVALID]),
])("says what is wrong with %j", (argv, reason) => {
  expect(resolveServiceUrls(argv, false)).toEqual({ ok: false, message: expect.stringContaining(reason) });
});
