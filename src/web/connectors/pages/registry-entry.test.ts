/*
 * Checks how an entry's headers and address template become what a connector is reached with:
 * secret headers refer to numbered keys, plain ones keep their defaults, and a template gives an
 * address once its variables are filled.
 */
import type { HostedTransport } from "@mivo/shared/connectors/registry";
import { expect, it } from "vitest";
import { connectorHeaderDefaults, connectorKeyFields, connectorUrlFrom } from "./registry-entry";

const header = (name: string, more: Partial<HostedTransport["headers"][number]>) => ({
  name,
  secret: false,
  required: true,
  ...more,
});

it("refers to each secret header's key and fills in what the publisher gave", () => {
  const headers = [
    header("Authorization", { secret: true, scheme: "Bearer" }),
    header("X-Region", { default_value: "eu" }),
    header("X-Token", { secret: true, value_template: "Token {key}" }),
    header("X-Plain", { secret: true, default_value: "never shown" }),
    header("X-Team", {}),
  ];
  // Numbers count secret headers only, so X-Token, third in the list, gets CONNECTOR_KEY_2.
  const fields = connectorKeyFields({ headers });
  expect(Object.fromEntries(fields.map(({ name, value }) => [name, value]))).toEqual({
    Authorization: `Bearer \${CONNECTOR_KEY_1}`,
    "X-Token": `Token \${CONNECTOR_KEY_2}`,
    "X-Plain": `\${CONNECTOR_KEY_3}`,
  });
  expect(connectorHeaderDefaults({ headers })).toEqual({ "X-Region": "eu" });
});

const template = {
  url: "https://{region}.example/{tenant}/mcp",
  variables: [{ name: "tenant" }, { name: "region" }],
};

// A blank region leaves the whole address empty. In the second row the outer spaces go, the colon
// stays, slashes are escaped, and the lone surrogate becomes U+FFFD, as encodeURIComponent would
// throw on it.
it.each([
  [template, { tenant: "a", region: " " }, ""],
  [
    template,
    { tenant: " a:b c/../d?e\ud800 ", region: "eu" },
    "https://eu.example/a:b%20c%2F..%2Fd%3Fe%EF%BF%BD/mcp",
  ],
  [undefined, { url: " https://own.example/mcp " }, "https://own.example/mcp"],
])("fills an address in: %#", (given, values, address) => {
  expect(connectorUrlFrom(given, values)).toBe(address);
});
