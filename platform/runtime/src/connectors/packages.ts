import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { npm } from "@mivo/node/npm";
import type { RegistryPackageSelection } from "@mivo/shared/connectors/registry";
import type { RegistrySetupStatus, SetupFailure, SetupFailureCause } from "@mivo/shared/connectors/setup";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { type Child, startChild } from "../harness/child";
import { appEnvironment, type Environment, findCommand } from "../harness/environment";
import { within } from "../harness/fence";
import { type Program, pathWithNode } from "./programs";
import { ownUv } from "./uv";

const MAX_INSTALL_MS = 10 * 60_000;

/** Packages that run as connectors on this computer, each version in a folder of its own. */
export interface Packages {
  /** Begins to install a package that is not there yet. */
  status(selection: RegistryPackageSelection): RegistrySetupStatus;
  /** Waits for what is being installed. A failure stays until somebody tries again. */
  programOf(selection: RegistryPackageSelection): Promise<Program | SetupFailure>;
  tryAgain(selection: RegistryPackageSelection): RegistrySetupStatus;
  /** Ends what is being installed. */
  stop(): Promise<void>;
}

interface Installer {
  readonly args: (name: string, folder: string) => readonly string[];
  readonly env?: (folder: string) => Environment;
  /** The program in the folder. */
  find(name: string, folder: string): Promise<Program>;
}

const ManifestSchema = z.object({ bin: z.union([z.string(), z.record(z.string(), z.string())]) });

const INSTALLERS: Readonly<Record<RegistryPackageSelection["registry"], Installer>> = {
  npm: {
    args: (name, folder) => [
      "install",
      "--prefix",
      folder,
      "--no-audit",
      "--no-fund",
      "--loglevel=error",
      "--fetch-retries=1",
      name,
    ],
    async find(name, folder) {
      const own = join(folder, "node_modules", name);
      const { bin } = ManifestSchema.parse(JSON.parse(await readFile(join(own, "package.json"), "utf8")));
      const script =
        typeof bin === "string" ? bin : (bin[name.replace(/^.*\//, "")] ?? Object.values(bin)[0]);
      if (script === undefined) throw new Error(`${name} has no program`);
      return { command: process.execPath, args: [join(own, script)] };
    },
  },
  pypi: {
    args: (name) => ["tool", "install", "--no-progress", name],
    // A tool's programs know the folder that they were installed in.
    env: (folder) => ({ UV_TOOL_DIR: join(folder, "tools"), UV_TOOL_BIN_DIR: join(folder, "bin") }),
    async find(name, folder) {
      const programs = await readdir(join(folder, "bin"));
      const program = programs.find((file) => file.replace(/\.exe$/, "") === name) ?? programs[0];
      if (program === undefined) throw new Error(`${name} has no program`);
      return { command: join(folder, "bin", program), args: [] };
    },
  },
};

interface Install {
  readonly status: () => RegistrySetupStatus;
  readonly result: Promise<Program | SetupFailure>;
}

export function createPackages(
  { directory, fenceForLooks }: Pick<RuntimeContext, "directory" | "fenceForLooks">,
  environment: Environment,
): Packages {
  const installs = new Map<string, Install>();
  const failures = new Map<string, SetupFailure>();
  const stop = new AbortController();
  const children = new Set<Child>();

  const folderOf = ({ registry, package: name, version = "latest" }: RegistryPackageSelection) =>
    join(directory, "connectors", registry, `${name.replace("/", "+")}@${version}`);
  /** Written last, so that a folder without it is only half there. */
  const markOf = (folder: string) => join(folder, "installed");

  /** The command that installs with those arguments. What there is none of for Python is downloaded. */
  async function installerOf(
    { registry }: RegistryPackageSelection,
    args: readonly string[],
    told: (status: RegistrySetupStatus) => void,
  ): Promise<readonly [command: string, args: readonly string[]]> {
    if (registry === "npm") return npm(appEnvironment(environment), args);
    const signal = AbortSignal.any([stop.signal, AbortSignal.timeout(MAX_INSTALL_MS)]);
    const progress = (downloaded_bytes: number, total_bytes?: number) =>
      told({ state: "downloading", downloaded_bytes, ...(total_bytes && { total_bytes }) });
    const own = () => ownUv(join(directory, "connectors", "uv"), environment, { signal, progress });
    return [findCommand("uv", environment) ?? (await own()), args];
  }

  async function install(
    selection: RegistryPackageSelection,
    folder: string,
    told: (status: RegistrySetupStatus) => void,
  ): Promise<Program | SetupFailure> {
    const { registry, package: name, version } = selection;
    const installer = INSTALLERS[registry];
    const separator = registry === "npm" ? "@" : "==";
    const wanted = installer.args(version ? `${name}${separator}${version}` : name, folder);
    const [path, args] = await installerOf(selection, wanted, told);
    told({ state: "installing" });
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const env = appEnvironment({ ...environment, ...installer.env?.(folder) });
    const PATH = pathWithNode(environment);
    // The package's own scripts run with it.
    const start = within(await fenceForLooks(folder), { path, args });
    stop.signal.throwIfAborted();
    const child = startChild(start.path, start.args, { cwd: folder, env: { ...env, PATH } });
    child.process.stdout.resume();
    const timer = setTimeout(() => void child.kill(), MAX_INSTALL_MS);
    children.add(child);
    const code = await child.ended;
    children.delete(child);
    clearTimeout(timer);
    if (code !== 0) return readSetupFailure(child.errorOutput());
    const program = await installer.find(name, folder);
    await writeFile(markOf(folder), "");
    return program;
  }

  function begin(selection: RegistryPackageSelection, folder: string): Install {
    let status: RegistrySetupStatus = { state: "installing" };
    const told = (next: RegistrySetupStatus) => {
      status = next;
    };
    const result = install(selection, folder, told)
      .catch((error: unknown) => readSetupFailure(reasonOf(error)))
      .then((installed) => {
        installs.delete(folder);
        if ("cause" in installed) failures.set(folder, installed);
        return installed;
      });
    const begun = { status: () => status, result };
    installs.set(folder, begun);
    return begun;
  }

  function status(selection: RegistryPackageSelection): RegistrySetupStatus {
    const folder = folderOf(selection);
    if (existsSync(markOf(folder))) return { state: "ready" };
    const failure = failures.get(folder);
    if (failure) return { state: "setup_failed", failure };
    return (installs.get(folder) ?? begin(selection, folder)).status();
  }

  return {
    status,
    async programOf(selection) {
      const folder = folderOf(selection);
      if (existsSync(markOf(folder))) return INSTALLERS[selection.registry].find(selection.package, folder);
      return failures.get(folder) ?? (installs.get(folder) ?? begin(selection, folder)).result;
    },
    tryAgain(selection) {
      failures.delete(folderOf(selection));
      return status(selection);
    },
    async stop() {
      stop.abort();
      await Promise.all([...children].map((child) => child.kill()));
      await Promise.all([...installs.values()].map(({ result }) => result));
    },
  };
}

/** A failed request tells what went wrong in its cause. */
const reasonOf = (error: unknown): string =>
  error instanceof Error && error.cause ? `${error.message}: ${error.cause}` : String(error);

const CAUSES: readonly (readonly [RegExp, Exclude<SetupFailureCause["kind"], "blocked">])[] = [
  [/\b407\b|proxy authentication/i, "proxy_auth"],
  [/certificate|SELF_SIGNED|UNABLE_TO_(?:GET_ISSUER|VERIFY)/i, "certificate"],
  [/ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ENETUNREACH|ETIMEDOUT|dns error|failed to connect/i, "offline"],
];

/** What went wrong, as the installer's own words tell it. */
export function readSetupFailure(output: string): SetupFailure {
  const refused = /\b403\b.*?https?:\/\/([^/\s:]+)/is.exec(output)?.[1];
  const kind = CAUSES.find(([pattern]) => pattern.test(output))?.[1] ?? "other";
  const cause: SetupFailureCause = refused === undefined ? { kind } : { kind: "blocked", hosts: [refused] };
  return { cause, ...(output === "" ? {} : { diagnostic: output }) };
}
