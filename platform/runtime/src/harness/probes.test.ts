import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { Notice } from "../context";
import { createNotices } from "../notices";
import { openStore } from "../store/store";
import { createProbes } from "./probes";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-probes-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const install = (words: string, command = "opencode") =>
  writeFileSync(join(folder, command), `#!/bin/sh\n${words}\n`, { mode: 0o755 });

/** What one run of the Runtime knows. */
function startRun() {
  const database = openStore(join(folder, "runtime"));
  const notices = createNotices((error) => {
    throw error;
  });
  const told: Notice[] = [];
  notices.subscribe((notice) => void told.push(notice));
  const probes = createProbes(
    { database, notices, fenceForLooks: async () => [] },
    { PATH: `${folder}:/usr/bin:/bin`, HOME: folder, MIVO_RUNTIME_DIR: join(folder, "runtime") },
  );
  return { database, probes, told, end: () => database.close() };
}

it("tells at the next start what an app said before, until all were asked anew", async () => {
  install("echo 1.2.3");
  const first = startRun();
  const known = { probe: { version: "1.2.3", isHealthy: true }, isStale: false };
  expect(await first.probes.recall("opencode")).toMatchObject(known);
  await first.probes.askAll();
  expect(first.told).toEqual([]);
  first.end();

  // Whoever waited for this one would wait for long.
  install("sleep 1; echo 2.0.0");
  const next = startRun();
  expect(await next.probes.recall("opencode")).toMatchObject({ ...known, isStale: true });
  await next.probes.askAll();
  expect(next.told).toEqual([{ type: "tools" }]);
  expect(await next.probes.recall("opencode")).toMatchObject({ probe: { version: "2.0.0" }, isStale: false });
  next.end();

  // An answer that another version stored in its own shape says nothing.
  const newer = startRun();
  newer.database.prepare("UPDATE harness_results SET value_json = ?").run('{"release":3}');
  expect(await newer.probes.recall("opencode")).toMatchObject({ probe: { version: "2.0.0" } });
  newer.end();

  // One that was removed is not remembered.
  rmSync(join(folder, "opencode"));
  const last = startRun();
  expect(await last.probes.recall("opencode")).toMatchObject({ probe: { path: null }, isStale: false });
  last.end();
});

it("keeps no app from working that can again, and names none that is gone", async () => {
  install("echo Broken >&2; exit 1");
  const { probes, told, end } = startRun();
  expect(await probes.ask("opencode")).toMatchObject({ isHealthy: false, signedIn: null });
  install("echo 1.2.3");
  // To show what is known, nobody has to wait.
  expect(await probes.recall("opencode")).toMatchObject({ probe: { isHealthy: false } });
  expect(told).toEqual([]);
  probes.noteWork("opencode", true);
  await expect.poll(() => told).toEqual([{ type: "tools" }]);
  expect(await probes.recall("opencode")).toMatchObject({ probe: { isHealthy: true } });
  install("sleep 1; exit 1");
  probes.noteWork("opencode", false);
  expect(await probes.latest("opencode")).toMatchObject({ isHealthy: true });
  await expect.poll(() => told, { timeout: 5000 }).toHaveLength(2);
  expect(await probes.latest("opencode")).toMatchObject({ isHealthy: false });
  rmSync(join(folder, "opencode"));
  expect(await probes.ask("opencode")).toMatchObject({ path: null });
  end();
});

it("asks an app where no other user of the computer can leave settings, which it would follow", async () => {
  install('pwd > "$HOME/asked-in"');
  const { probes, end } = startRun();
  await probes.ask("opencode");
  expect(readFileSync(join(folder, "asked-in"), "utf8").trim()).toBe(join(folder, "runtime/looks"));
  end();
});

it.each([
  ["nobody is signed in to", -32000, { isHealthy: true, signedIn: false }],
  ["is too old to work", -32603, { isHealthy: false, signedIn: null, version: "0.1.0", diagnostic: "No" }],
])("knows an app that %s", async (_, code, found) => {
  const refusal = `{"jsonrpc":"2.0","id":%s,"error":{"code":${code},"message":"No"}}`;
  install(
    `[ "$1" = --version ] && exec echo 0.1.0
    read -r request; id=\${request##*'"id":'}; printf '${refusal}\\n' "\${id%%[,\\}]*}"; read -r end`,
    "copilot",
  );
  const { probes, end } = startRun();
  expect(await probes.ask("copilot")).toMatchObject(found);
  end();
});
