/*
 * Checks which single message wins when several things are wrong with a connector at once, and how
 * far a setup download is said to be. The first table feeds `connectorRowState` rows with
 * overlapping problems, so its order mirrors the order of the checks there; the second covers
 * missing and excessive byte counts.
 */
import type { RegistrySetupStatus } from "@mivo/shared/connectors/setup";
import type { ConnectorTransport } from "@mivo/shared/connectors/store";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { testPage } from "../device/testing";
import { connectorRowState } from "./row-state";
import type { ConnectorRow } from "./rows";
import { setupDownloadProgress } from "./setup";

// `connectorRowState` asks for a device feature when it gets to a local program, so the page has
// to be set up before the cases run.
beforeAll(() => void testPage());
afterAll(() => vi.unstubAllGlobals());

const site: ConnectorTransport = { type: "http", url: "https://mail.example/mcp" };
const program: ConnectorTransport = { type: "stdio", command: "mail" };
/**
 * One saved key and one unsaved: a single false is enough for `keyMissing`.
 */
const missing = { keys: { KEY: true, OTHER: false } };
const blocked: RegistrySetupStatus = {
  state: "setup_failed",
  failure: { cause: { kind: "blocked", hosts: ["example.org"] } },
};

// Each case keeps lower-ranking troubles in place where it can, so moving a check in
// `connectorRowState` makes one fail. The last case shows that being signed out is no message of
// its own.
it.each<[string | null, ConnectorTransport, Partial<ConnectorRow>, RegistrySetupStatus?, boolean?]>([
  ["keyMissing", site, { ...missing, signIn: "expired" }, blocked, true],
  ["keyMissing", site, { missingAddress: true }],
  ["signInExpired", site, { signIn: "expired" }, blocked, true],
  ["leftOut", program, {}, blocked, true],
  ["rowBlocked", program, {}, blocked],
  ["working", program, { statusUnavailable: true }, { state: "installing" }],
  ["statusUnavailable", program, { statusUnavailable: true }, { state: "ready" }],
  ["local", program, {}],
  [null, site, { signIn: "signed_out", keys: { KEY: true } }],
])("says only what matters most: %s", (expected, transport, more, setup, isLeftOut) => {
  const entry = { id: "mail", version: 1, definition: { name: "Mail", transport } };
  const row = { entry, keys: {}, missingAddress: false, signIn: null, ...more };
  // Compares just the last part of the key: `connectors.setup.working` becomes `working`, while
  // `leftOut` has no dots and stays whole.
  expect(connectorRowState(row, setup, isLeftOut)?.key.split(".").at(-1) ?? null).toBe(expected);
});

// Without a total there is no progress to tell; without a count it is 0. A count above the total
// is held to it, so 12 of 10 bytes gives 10.
it.each([
  [{ state: "downloading", downloaded_bytes: 5 }, null],
  [
    { state: "downloading", total_bytes: 10 },
    { size: 10, downloaded: 0 },
  ],
  [
    { state: "downloading", total_bytes: 10, downloaded_bytes: 12 },
    { size: 10, downloaded: 10 },
  ],
  [{ state: "installing" }, null],
] as const)("tells of %j how much is here: %j", (setup, progress) => {
  expect(setupDownloadProgress(setup)).toEqual(progress);
});
