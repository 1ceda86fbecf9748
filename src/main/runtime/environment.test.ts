/*
 * Checks the environment that runtimeEnvironment builds, and how the telemetry policy follows the
 * account. The policy tests work in real temporary folders, because a choice must outlive the
 * policy object that stored it.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it, onTestFinished } from "vitest";
import { runtimeEnvironment } from "./environment";
import { createRuntimeTelemetryPolicy } from "./telemetry-policy";

// Names are matched in upper case, but the kept ones only as written: mivo_log is dropped, while
// MIVO_LOG passes the filter and is then replaced by "info". CODEX_HOME gives way to the
// application's own folder, and its old value "/y" moves to MIVO_PERSONAL_CODEX_HOME.
it("keeps what a person's shell set for a Runtime or a Codex of its own from the application's", () => {
  const env = {
    PATH: "/bin",
    MIVO_LOG: "trace",
    mivo_log: "debug",
    MIVO_TOKEN: "x",
    codex_home: "/x",
    CODEX_HOME: "/y",
    MIVO_RELAY_URL: "ws://elsewhere",
  };
  const location = { userData: "/data", packaged: false, env, relay: "wss://relay/runtime" };
  expect(runtimeEnvironment(location, "/cua", "1.2.3")).toEqual({
    PATH: "/bin",
    CODEX_HOME: "/data/runtime/engines/codex",
    MIVO_PERSONAL_CODEX_HOME: "/y",
    MIVO_LOG: "info",
    MIVO_RUNTIME_DIR: "/data/runtime",
    MIVO_DISABLE_UPDATES: "true",
    MIVO_EMBEDDED_IN: "work",
    MIVO_DESKTOP_VERSION: "1.2.3",
    MIVO_CUA_DRIVER: "/cua",
    MIVO_RELAY_URL: "wss://relay/runtime",
    MIVO_SECRETS_BACKEND: "file",
    MIVO_TELEMETRY: "errors",
  });
});

// Off is recognised whatever its case and spaces, and is passed on as it was written. Any other
// value becomes "errors" in a run from the sources, but stays untouched in a packaged one.
it.each([
  [false, " Off ", " Off "],
  [false, "on", "errors"],
  [true, "on", "on"],
  [true, undefined, undefined],
])("packaged %s, telemetry %j: %j", (packaged, given, passed) => {
  const env = given === undefined ? {} : { MIVO_TELEMETRY: given };
  expect(runtimeEnvironment({ userData: "/data", packaged, env, relay: undefined }).MIVO_TELEMETRY).toBe(
    passed,
  );
});

describe("the telemetry policy", () => {
  const ada = { user_id: "ada", organization_id: "o" };
  const bob = { user_id: "bob", organization_id: "o" };
  const folder = () => {
    const userData = mkdtempSync(join(tmpdir(), "mivo-policy-"));
    onTestFinished(() => rmSync(userData, { recursive: true }));
    return userData;
  };

  it("follows the account of now, across runs", () => {
    const userData = folder();
    const policy = createRuntimeTelemetryPolicy(userData, {});
    expect(policy.off()).toBe(false);
    // Only the call that turns telemetry from on to off gives true; repeating it, or turning
    // telemetry on again further down, gives false.
    expect([policy.update(ada, true), policy.update(bob, false), policy.update(bob, false)]).toEqual([
      false,
      true,
      false,
    ]);
    // A second policy over the same folder must find the stored choice.
    expect(createRuntimeTelemetryPolicy(userData, {}).off()).toBe(true);
    expect(policy.update(ada, true)).toBe(false);
    expect(createRuntimeTelemetryPolicy(userData, {}).off()).toBe(false);
    // The environment turns telemetry off even though the stored choice allows it.
    expect(createRuntimeTelemetryPolicy(userData, { MIVO_TELEMETRY: " OFF" }).off()).toBe(true);
    const file = join(userData, "runtime-telemetry.json");
    // The mask leaves the permission bits: only the owner may read and write the file.
    expect(statSync(file).mode & 0o777).toBe(0o600);
    expect(readFileSync(file, "utf8")).not.toContain("ada");
  });

  it.each([
    ["account.enc", "an account from before the policy"],
    ["runtime-telemetry.json", "a policy that cannot be read"],
  ])("is off until the choice is known, given %s", async (file) => {
    const userData = folder();
    // Either file makes the choice unknown, and unknown counts as off until the vault's account
    // supplies it.
    writeFileSync(join(userData, file), "?");
    const policy = createRuntimeTelemetryPolicy(userData, {});
    expect(policy.off()).toBe(true);
    await policy.seedFromVault({ read: async () => ({ ...ada, runtime_telemetry: { telemetry: true } }) });
    expect(policy.off()).toBe(false);
  });
});
