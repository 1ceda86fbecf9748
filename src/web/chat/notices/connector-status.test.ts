/*
 * Checks which words are given while connectors connect or their runtime is set up.
 */
import { expect, it } from "vitest";
import { connectorRuntimeStatus } from "./connector-status";

const failed = (kind: "offline" | "other") =>
  ({ runtime: "uv", state: "setup_failed", failure: { cause: { kind } } }) as never;

it.each([
  ["nothing", {}, null],
  ["a connection", { connector_connecting: "Mail" }, "chat.connectorRuntime.connecting Mail"],
  [
    "a setup before a connection",
    { connector_connecting: "Mail", connector_setup: { runtime: "node", state: "setting_up" } as const },
    "chat.connectorRuntime.settingUp Node.js",
  ],
  [
    "a network that is gone",
    { connector_setup: failed("offline") },
    "chat.connectorRuntime.setupFailed Python",
  ],
  ["a setup that went wrong", { connector_setup: failed("other") }, "connectors.setup.other"],
])("tells that connectors wait for %s", (_, status, words) => {
  // The values follow the key, so a row proves the runtime's name as well: "uv" has to come out as
  // Python, "node" as Node.js.
  const text = (key: string, values: Readonly<Record<string, unknown>> = {}) =>
    [key, ...Object.values(values)].join(" ");
  expect(connectorRuntimeStatus(text, status)).toBe(words);
});
