import { createHash } from "node:crypto";
import { mkdtemp, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { packTar } from "@mivo/shared/values/tar";
import { afterEach, beforeEach, expect, it } from "vitest";
import { buildSettings } from "../app/build-settings";
import { createProcessRunner, type ProcessRunner } from "../process/runner";
import { installAdapter, updateAdapters } from "./adapter";
import { installAntigravity, type PinnedDownload } from "./antigravity";
import { type InstallParts, runEngineInstall } from "./install";
import { createEngineRunner, type EngineRunnerParts } from "./runner";
import type { FollowedResponse } from "./script-download";
import { engineSources, type PlatformFamily } from "./sources";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-install-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const { sites } = buildSettings.engines;
const SCRIPT = 'echo "#### 50%"; touch "$(dirname "$0")/ran"';
const digest = createHash("sha256").update(SCRIPT).digest("hex");
const served: FollowedResponse = {
  status: 200,
  redirects: 0,
  contentType: "text/plain",
  body: SCRIPT,
  url: `${sites.claude}/install.sh`,
};

async function install(given: Partial<InstallParts>, platform: PlatformFamily = "linux") {
  const opened: string[] = [];
  const steps: string[] = [];
  const parts: InstallParts = {
    sources: engineSources({ sites, scriptDigests: { claude: [digest] }, antigravity: {} }),
    antigravity: () => null,
    fetch: (url) => fetch(url),
    fetchScript: async () => served,
    openExternal: async (url) => void opened.push(url),
    directory: join(folder, "scripts"),
    runtimeDirectory: folder,
    run: createProcessRunner(process.env),
    reachable: async () => true,
    log() {},
    ...given,
  };
  const result = await runEngineInstall(
    parts,
    { engine: "claude", platform },
    {
      onStep() {},
      onProgress: ({ step, index, count, percent }) =>
        void steps.push(`${step} ${index}/${count} ${percent}`),
    },
  );
  return { result, opened, steps };
}

it("runs the install script that it knows, and keeps nothing of it", async () => {
  const { result, steps } = await install({});
  expect(result).toEqual({ ok: true, code: 0, step: "script", diagnostic: "script: exit=0" });
  expect(steps).toEqual(["script 1/2 null", "script 1/2 50"]);
  expect(await readdir(join(folder, "scripts"))).toEqual(["ran"]);
});

it.each([
  ["another script than the known one", { body: `${SCRIPT}\nrm -rf ~` }, "unknown_script"],
  ["one from elsewhere", { url: "https://example.com/install.sh" }, "vendor"],
  ["a page", { body: "\n<html>" }, "non_script"],
  ["an error", { status: 503 }, "http"],
])("leaves the install to the person instead of running %s", async (_name, change, kind) => {
  const { result, opened } = await install({ fetchScript: async () => ({ ...served, ...change }) });
  expect(result).toMatchObject({ ok: true, code: null, step: "browser", downloadFailed: true });
  expect(result.detail).toContain(`script download: failed (${kind}, `);
  expect(opened).toEqual([`${sites.claudeDocs}/docs/en/setup`]);
  await expect(readdir(join(folder, "scripts"))).rejects.toThrow();
});

it("goes on where an installer did its work and the app is still not found", async () => {
  const ran: string[] = [];
  const run: InstallParts["run"] = async (command) => {
    ran.push(command);
    return { status: "exited", code: command === "winget" ? 0x8a150061 | 0 : 1, stdout: "", stderr: "no" };
  };
  const { result, steps } = await install({ run, reachable: async () => false }, "win32");
  expect(ran).toEqual(["winget", "powershell.exe"]);
  expect(steps).toEqual(["winget 1/3 null", "script 2/3 null", "browser 3/3 null"]);
  expect(result).toMatchObject({
    step: "browser",
    detail: expect.stringContaining("exited with code 1\nno"),
  });
  expect(result.diagnostic).toContain("winget: exit=-1978335135; answer=already-installed");
});

const PROGRAM = Buffer.alloc(1000, "agy");
const archiveOf = (path: string, more: readonly string[] = []) =>
  gzipSync(packTar([path, ...more].map((name) => ({ path: name, content: PROGRAM }))));

function pin(archive: Buffer): PinnedDownload {
  return {
    version: "1.0.0",
    url: "https://127.0.0.1/agy",
    archiveEntry: "antigravity",
    sha512: createHash("sha512").update(archive).digest("hex"),
    downloadBytes: archive.length,
    executable: { name: "agy", bytes: PROGRAM.length },
  };
}

it("takes the one program out of Antigravity's download, or leaves what was there", async () => {
  const home = join(folder, "engines/antigravity");
  const good = archiveOf("antigravity");
  const put = (served: Buffer, pinned: PinnedDownload) => {
    const answer = async () => new Response(new Uint8Array(served));
    const logged: string[] = [];
    const parts = { fetch: answer, runtimeDirectory: folder, log: (line: string) => void logged.push(line) };
    return installAntigravity(parts, pinned, () => {}).then(({ ok }) => [ok, logged.join()]);
  };
  expect(await put(good, pin(good))).toEqual([true, ""]);

  const two = archiveOf("antigravity", ["more"]);
  const other = archiveOf("other");
  const changed = Buffer.from(good);
  changed[9] = 255 - Number(changed[9]);
  for (const [served, pinned, reason] of [
    [changed, pin(good), "SHA-512 mismatch"],
    [Buffer.concat([good, good]), pin(good), "exceeds pinned size"],
    [two, pin(two), "Unexpected data after"],
    [other, pin(other), "Expected the pinned regular executable"],
  ] as const)
    expect(await put(served, { ...pinned, version: "2.0.0" })).toEqual([
      false,
      expect.stringContaining(reason),
    ]);
  expect(await readdir(home, { recursive: true })).toEqual(["1.0.0", "1.0.0/agy"]);
  expect(await readFile(join(home, "1.0.0/agy"))).toEqual(PROGRAM);
});

it("has npm get an app's adapter by its lock file, and shows it only once it is whole", async () => {
  let code = 1;
  const run: ProcessRunner = async (_command, args) => {
    const prefix = String(args[args.indexOf("--prefix") + 1]);
    expect(JSON.parse(await readFile(join(prefix, "package-lock.json"), "utf8"))).toHaveProperty("packages");
    await writeFile(join(prefix, "adapter"), "");
    return { status: "exited", code, stdout: "", stderr: "no network" };
  };
  const parts = { adapterPackages: "resources/adapters", runtimeDirectory: folder, run };
  const home = join(folder, "engines/adapters/codex");
  expect(await installAdapter(parts, "codex")).toBe("npm exited with code 1: no network");
  expect(await readdir(home)).toEqual([]);
  code = 0;
  expect(await installAdapter(parts, "codex")).toBeUndefined();
  expect(await installAdapter(parts, "codex")).toBeUndefined();
  const [version = ""] = await readdir(home);
  expect(await readdir(home)).toEqual([version]);

  // One that another build left is replaced: first comes the new one, and then the old one goes.
  await rename(join(home, version), join(home, "0.1.0"));
  await updateAdapters(parts, ["claude", "codex"]);
  expect(await readdir(home)).toEqual(["0.1.0", version]);
  await updateAdapters(parts, ["claude", "codex"]);
  expect(await readdir(home)).toEqual([version]);
});

it("brings what an installed app lacks, without installing that anew", async () => {
  let hasNetwork = false;
  let hasAdapter = false;
  const steps: string[] = [];
  const run: ProcessRunner = async (_command, args) => {
    if (!args.includes("ci")) throw new Error("Nothing else is to run");
    hasAdapter = hasNetwork;
    return { status: "exited", code: hasNetwork ? 0 : 1, stdout: "", stderr: "no network" };
  };
  const claude = () => ({
    id: "claude",
    adapter: "claude",
    enabled: true,
    installed: hasAdapter,
    command_path: "/usr/bin/claude",
    version: "2.0.0",
    logged_in: true,
    capabilities: [],
    health: "healthy",
    quota: null,
    routing_reason: hasAdapter ? "eligible" : "not_installed",
    steering: "interrupt_resume",
  });
  const install = createEngineRunner({
    platform: "linux",
    environment: {},
    runners: { tool: "mivo", runtime: run, openCode: run, engine: run },
    log() {},
    harnesses: async () => ({ harnesses: [claude()] }),
    observe() {},
    adapters: { adapterPackages: "resources/adapters", runtimeDirectory: folder, run },
    install: {} as EngineRunnerParts["install"],
  });
  const listener = { onStep: (step: string) => void steps.push(step), onProgress() {}, onOutput() {} };
  const connect = () => install({ action: "install", engine: "claude", listener });
  expect(await connect()).toMatchObject({
    ok: false,
    error: "no_adapter",
    detail: expect.stringContaining("no network"),
  });
  hasNetwork = true;
  expect(await connect()).toEqual({ ok: true, code: 0, step: "adapter" });
  expect(steps).toEqual(["adapter", "adapter"]);
});
