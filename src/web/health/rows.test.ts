/*
 * Runs healthRows on one made-up snapshot and compares the rows it gives, with their sections
 * flattened into one list. The copy echoes keys and values instead of translating, so the expected
 * lines show which text was asked for and with what.
 */
import type { EngineHealth, HealthSnapshot } from "@mivo/shared/report/health";
import { expect, it } from "vitest";
import { healthRows } from "./rows";

/**
 * Drops "health." from the key and puts the values behind it: health.latency with ms 12 becomes
 * "latency 12".
 */
const copy = {
  text: (key: string, values = {}) => [key.replace("health.", ""), ...Object.values(values)].join(" "),
  formatNumber: String,
};

/**
 * An app with nothing wrong, so each case names only what differs.
 */
const app = (id: string, fields: Partial<EngineHealth> = {}): EngineHealth => ({
  id,
  installed: true,
  version: "1.0",
  signed_in: true,
  health: "healthy",
  ...fields,
});
const well = { reachable: true, latency_ms: 12.4 };
/**
 * The uptime is one millisecond short of two minutes and must come out as 1, which shows that
 * minutes are rounded down. Codex and Cursor are both not installed, but only Codex has a version,
 * which leads to different states. Engines left out of the list must still get a row.
 */
const snapshot: HealthSnapshot = {
  computer: {
    mivo_version: "1.2.3",
    channel: "beta",
    os: "linux",
    architecture: "x64",
    runtime: { version: "2.0", connected: false, daemon_uptime_ms: 119_999 },
    cua_driver: { location: null, version: null, ready: false },
  },
  services: {
    platform: well,
    relay: { reachable: false, latency_ms: null },
    sentry_tunnel: well,
    browser_relay_state: "logged_out",
  },
  engines: [
    app("claude", { signed_in: false }),
    app("codex", { installed: false, signed_in: false }),
    app("copilot", { health: "unhealthy", signed_in: null }),
    app("cursor", { installed: false, version: null, signed_in: null }),
  ],
};

it("raises no alarm about a computer that nobody connected to the web", () => {
  const toneIn = (browser_relay_state: string) => {
    const services = { ...snapshot.services, browser_relay_state };
    const rows = healthRows({ ...snapshot, services }, copy).flatMap((section) => section.rows);
    return rows.find(({ name }) => name === "browser")?.tone;
  };
  // Undefined means that the row sets no tone and the one of its state, disconnected, applies.
  expect(["logged_out", "login_required", "backoff"].map(toneIn)).toEqual(["neutral", undefined, undefined]);
});

it("says how each part is doing", () => {
  const rows = healthRows(snapshot, copy).flatMap((section) => section.rows);
  // The order is part of the check: computer, services, then the AI apps in the order of
  // ENGINE_IDS.
  expect(rows.map(({ name, detail, state }) => `${name}: ${detail} = ${state}`)).toEqual([
    "mivo: 1.2.3 · channel.beta · linux · x64 = running",
    "runtime: 2.0 · uptime 1 = disconnected",
    "driver: state.unknown · state.unknown = notReady",
    "platform: latency 12 = reachable",
    "relay: state.unknown = unreachable",
    "browser: relayState logged_out = disconnected",
    "errorReporting: latency 12 = reachable",
    "Claude: 1.0 · state.loggedOut = loggedOut",
    "ChatGPT: 1.0 · state.loggedOut = disconnected",
    "GitHub Copilot: 1.0 · state.unknown = unhealthy",
    "Cursor: state.unknown · state.unknown = notInstalled",
    "OpenCode: state.unknown · state.unknown = unknown",
    "Gemini: state.unknown · state.unknown = unknown",
    "Mistral Vibe: state.unknown · state.unknown = unknown",
  ]);
});
