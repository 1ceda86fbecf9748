import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { RegistryPackageSelection } from "@mivo/shared/connectors/registry";
import type { RegistrySetupStatus, SetupFailure, SetupFailureCause } from "@mivo/shared/connectors/setup";
import { z } from "zod";
import { startChild } from "../harness/child";
import { appEnvironment, type Environment, findCommand } from "../harness/environment";

const MAX_INSTALL_MS = 10 * 60_000;

export interface Program {
  readonly command: string;
  readonly args: readonly string[];
}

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
  /** The command that installs, which comes with what the packages run on. */
  readonly command: string;
  install(name: string, folder: string): { readonly args: readonly string[]; readonly env?: Environment };
  /** The program in the folder. */
  find(name: string, folder: string): Promise<Program>;
}

const ManifestSchema = z.object({ bin: z.union([z.string(), z.record(z.string(), z.string())]) });

const INSTALLERS: Readonly<Record<RegistryPackageSelection["registry"], Installer>> = {
  npm: {
    command: "npm",
    install: (name, folder) => ({
      args: [
        "install",
        "--prefix",
        folder,
        "--no-audit",
        "--no-fund",
        "--loglevel=error",
        "--fetch-retries=1",
        name,
      ],
    }),
    async find(name, folder) {
      const own = join(folder, "node_modules", name);
      const { bin } = ManifestSchema.parse(JSON.parse(await readFile(join(own, "package.json"), "utf8")));
      const script =
        typeof bin === "string" ? bin : (bin[name.replace(/^.*\//, "")] ?? Object.values(bin)[0]);
      if (script === undefined) throw new Error(`${name} has no program`);
      return { command: "node", args: [join(own, script)] };
    },
  },
  pypi: {
    command: "uv",
    install: (name, folder) => ({
      args: ["tool", "install", "--no-progress", name],
      // A tool's programs know the folder that they were installed in.
      env: { UV_TOOL_DIR: join(folder, "tools"), UV_TOOL_BIN_DIR: join(folder, "bin") },
    }),
    async find(name, folder) {
      const programs = await readdir(join(folder, "bin"));
      const program = programs.find((file) => file.replace(/\.exe$/, "") === name) ?? programs[0];
      if (program === undefined) throw new Error(`${name} has no program`);
      return { command: join(folder, "bin", program), args: [] };
    },
  },
};

export function createPackages(directory: string, environment: Environment): Packages {
  const installs = new Map<string, Promise<Program | SetupFailure>>();
  const failures = new Map<string, SetupFailure>();
  const stops = new Set<() => Promise<void>>();

  const folderOf = ({ registry, package: name, version = "latest" }: RegistryPackageSelection) =>
    join(directory, "connectors", registry, `${name.replace("/", "+")}@${version}`);
  /** Written last, so that a folder without it is only half there. */
  const markOf = (folder: string) => join(folder, "installed");

  async function install(
    selection: RegistryPackageSelection,
    folder: string,
  ): Promise<Program | SetupFailure> {
    const { registry, package: name, version } = selection;
    const installer = INSTALLERS[registry];
    const command = findCommand(installer.command, environment);
    if (command === null)
      return { cause: { kind: "other" }, diagnostic: `${installer.command} is not installed` };
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const separator = registry === "npm" ? "@" : "==";
    const { args, env = {} } = installer.install(version ? `${name}${separator}${version}` : name, folder);
    const child = startChild(command, args, { cwd: folder, env: appEnvironment({ ...environment, ...env }) });
    child.process.stdout.resume();
    const timer = setTimeout(() => void child.kill(), MAX_INSTALL_MS);
    stops.add(child.kill);
    const code = await child.ended;
    stops.delete(child.kill);
    clearTimeout(timer);
    if (code !== 0) return readSetupFailure(child.errorOutput());
    const program = await installer.find(name, folder);
    await writeFile(markOf(folder), "");
    return program;
  }

  function begin(selection: RegistryPackageSelection, folder: string): Promise<Program | SetupFailure> {
    const installing = install(selection, folder)
      .catch((error: unknown): SetupFailure => ({ cause: { kind: "other" }, diagnostic: String(error) }))
      .then((result) => {
        installs.delete(folder);
        if ("cause" in result) failures.set(folder, result);
        return result;
      });
    installs.set(folder, installing);
    return installing;
  }

  function status(selection: RegistryPackageSelection): RegistrySetupStatus {
    const folder = folderOf(selection);
    if (existsSync(markOf(folder))) return { state: "ready" };
    const failure = failures.get(folder);
    if (failure) return { state: "setup_failed", failure };
    if (!installs.has(folder)) void begin(selection, folder);
    return { state: "installing" };
  }

  return {
    status,
    async programOf(selection) {
      const folder = folderOf(selection);
      if (existsSync(markOf(folder))) return INSTALLERS[selection.registry].find(selection.package, folder);
      return failures.get(folder) ?? installs.get(folder) ?? begin(selection, folder);
    },
    tryAgain(selection) {
      failures.delete(folderOf(selection));
      return status(selection);
    },
    async stop() {
      await Promise.all([...stops].map((stop) => stop()));
      await Promise.all(installs.values());
    },
  };
}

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
