import { expect, it } from "vitest";
import { isCredentialName } from "../redaction/credential-names";
import {
  connectorAddressTemplate,
  isPlainHttpsAddress,
  isRandomLookingSegment,
  redactedConnectorUrl,
  urlSecrets,
} from "./address";

const TOKEN = "abcdefghijklmnopqrstuvwxyz012345";
const PLACEHOLDER = `\${MY_KEY}`;

it.each([
  ["apiKey", "query header named"],
  ["APIKey", "query header named"],
  ["X_API_KEY", "query header named"],
  ["x-api-key", "query header named"],
  ["clientSecret", "query header named"],
  ["access_token", "query header named"],
  ["password", "query header named"],
  ["Authorization", "query header named"],
  ["proxy-authorization", "query header named"],
  ["X-Signature", "query header"],
  ["key", "query header"],
  ["X-Key", "header"],
  ["monkey", ""],
  ["keyboard", ""],
  ["token_type", ""],
  ["compass", ""],
  ["x-authorization-mode", ""],
])("takes the name %s for a secret in: %s", (name, places) => {
  const found = (["query", "header", "named"] as const).filter((place) => isCredentialName(name, place));
  expect(found.join(" ")).toBe(places);
});

it.each([
  [TOKEN, true],
  [TOKEN.slice(0, 24), true],
  [TOKEN.slice(0, 23), false],
  ["a".repeat(24), false],
  ["get-started-with-the-server", false],
  ["01890A5D-ac96-774b-bcce-b302099a8057", false],
  [`${TOKEN}.json`, false],
])("takes the segment %s for a token: %s", (segment, random) => {
  expect(isRandomLookingSegment(segment)).toBe(random);
});

it.each([
  ["a plain address", "https://example.org/mcp?lang=en", []],
  ["a user name and password", "https://mia:p%40ss@example.org/mcp", ["mia", "p@ss"]],
  ["a password alone", "https://:pass@example.org/", ["pass"]],
  ["a fragment", "https://example.org/#a%20b", ["a b"]],
  ["a fragment that cannot be decoded", "https://example.org/#%E0%A4%A", ["%E0%A4%A"]],
  ["a key in the query", "https://example.org/?api_key=abc&lang=en", ["abc"]],
  ["one key twice", "https://example.org/?key=a&key=b", ["a", "b"]],
  ["an encoded name", "https://example.org/?api%5Fkey=abc", ["abc"]],
  ["an empty key", "https://example.org/?api_key=", []],
  ["a key to be filled in", `https://example.org/?api_key=${PLACEHOLDER}`, []],
  ["a key beside a placeholder", `https://example.org/?api_key=${PLACEHOLDER}x`, [`${PLACEHOLDER}x`]],
  ["a token in the path", `https://example.org/v1/${TOKEN}/mcp`, [TOKEN]],
  ["a token behind an encoded slash", `https://example.org/v1%2F${TOKEN}`, [TOKEN]],
  ["an encoded token", `https://example.org/%61${TOKEN.slice(1)}`, [TOKEN]],
  ["a short Zapier key", "https://127.0.0.1/api/mcp/s/short/mcp", ["short"]],
  ["the same path elsewhere", "https://example.org/api/mcp/s/short/mcp", []],
  ["a path that cannot be decoded", "https://example.org/%zz/mcp", []],
])("finds the secrets of %s", (_name, address, secrets) => {
  expect(urlSecrets(new URL(address))).toEqual(secrets);
});

it.each([
  ["https://example.org/mcp", null],
  ["https://mia:pass@example.org:8443/mcp?a=b#c", "https://example.org:8443/…"],
  ["HTTP://EXAMPLE.org/?token=abc", "http://example.org/…"],
  [" https://example.org/?token=abc", "https://example.org/…"],
  ["ftp://mia:pass@example.org/", null],
  ["example.org/?token=abc", null],
  ["", null],
])("shows %j as %j", (address, shown) => {
  expect(redactedConnectorUrl(address)).toBe(shown);
});

it.each([
  ["https://example.org/mcp", false, true],
  ["http://example.org/mcp", false, false],
  ["https://example.org/{team}/mcp", true, false],
  ["https://example.org/%7Bteam%7D", true, false],
  ["https://example.org/?token=abc", false, false],
  ["https://", false, false],
  ["no address", false, false],
])("takes %s for a template: %s, for a plain address: %s", (address, template, plain) => {
  expect(connectorAddressTemplate(address)).toBe(template);
  expect(isPlainHttpsAddress(address)).toBe(plain);
});
