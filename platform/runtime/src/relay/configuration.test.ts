import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { relayUrl, setRelayUrl, writeDevRelay } from "./configuration";

const URL = "ws://127.0.0.1:1/runtime";

it.each([
  ["", `[relay]\nurl = "${URL}"\n`],
  ["[log]\nlevel = 1", `[log]\nlevel = 1\n[relay]\nurl = "${URL}"\n`],
  [
    "[relay]\nname = 'a'\nurl = 'b'\n[log]\nurl = 'c'\n",
    `[relay]\nname = 'a'\nurl = "${URL}"\n[log]\nurl = 'c'\n`,
  ],
  ["[relay] # mine\n[log]\nurl = 'c'\n", `[relay] # mine\nurl = "${URL}"\n[log]\nurl = 'c'\n`],
  ["relay.url = 'a'", null],
  ["relay = { url = 'a' }", null],
  ["[relay.more]\n", null],
  ['["relay"]\n', null],
  ["[[relay]]\n", null],
  ['text = """\n[relay]\n"""', null],
])("writes the relay's address into %j", (toml, changed) => {
  expect(setRelayUrl(toml, URL)).toBe(changed);
});

it("believes the application alone where it works for one", () => {
  const directory = mkdtempSync(join(tmpdir(), "mivo-relay-"));
  onTestFinished(() => rmSync(directory, { recursive: true }));
  writeDevRelay(directory, URL);
  const forApplication = { MIVO_EMBEDDED_IN: "work" };
  const told = { ...forApplication, MIVO_RELAY_URL: "wss://relay.example/runtime" };
  expect([{}, forApplication, told].map((environment) => relayUrl(directory, environment))).toEqual([
    URL,
    null,
    "wss://relay.example/runtime",
  ]);
});
