import { spawn } from "node:child_process";
import { constants } from "node:fs";
import { access, readFile, stat } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { classifyAptLine } from "./apt-lines";
import { createStderrTail, type InstallStderr } from "./stderr-tail";

/** The exit code of a person who closed the question for their password. */
export const AUTHENTICATION_DISMISSED = 126;

/** Programs that run another one with the rights to install, in the order in which they are tried. */
const PRIVILEGE_TOOLS = ["gksudo", "kdesudo", "pkexec"] as const;
type PrivilegeTool = (typeof PRIVILEGE_TOOLS)[number];

export async function findPrivilegeTool(
  tools: readonly PrivilegeTool[] = PRIVILEGE_TOOLS,
): Promise<string | undefined> {
  if (!(await mayGainPrivileges())) return undefined;
  const folders = (process.env.PATH ?? "").split(":").filter(isAbsolute);
  for (const tool of tools) {
    for (const folder of folders) {
      const file = join(folder, tool);
      if (await isUsable(tool, file)) return file;
    }
  }
  return undefined;
}

export const findPkexec = () => findPrivilegeTool(["pkexec"]);

/** In a sandbox no program gains rights, whatever its file says. */
async function mayGainPrivileges(): Promise<boolean> {
  const status = await readFile("/proc/self/status", "utf8").catch(() => "");
  return /^NoNewPrivs:\s*0$/m.test(status);
}

async function isUsable(tool: PrivilegeTool, file: string): Promise<boolean> {
  try {
    await access(file, constants.X_OK);
    const { mode, uid } = await stat(file);
    const isRootProgram = uid === 0 && (mode & 0o4000) !== 0;
    return constants.S_IFREG === (mode & constants.S_IFMT) && (tool !== "pkexec" || isRootProgram);
  } catch {
    return false;
  }
}

export interface DebInstallResult {
  readonly code: number | null;
  readonly stderr: InstallStderr;
}

/** Installs a package once the person has allowed it. Fails when pkexec does not start. */
export function installDebWithPkexec(pkexec: string, packagePath: string): Promise<DebInstallResult> {
  const apt = ["/usr/bin/apt", "install", "-y", "--no-remove", packagePath];
  return new Promise((resolve, reject) => {
    const child = spawn(pkexec, ["--disable-internal-agent", ...apt], {
      stdio: ["ignore", "ignore", "pipe"],
    });
    const tail = createStderrTail(classifyAptLine);
    child.stderr.setEncoding("utf8").on("data", (chunk: string) => tail.add(chunk));
    child.once("error", reject);
    child.once("close", (code) => resolve({ code, stderr: tail.finish() }));
  });
}
