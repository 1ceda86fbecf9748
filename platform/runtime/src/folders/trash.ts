import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { cp, mkdir, rename, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { isCopyable } from "../store/prepare-store";

/** Moves a folder to the system's trash, from where the person can bring it back. */
export async function moveToTrash(
  folder: string,
  environment: NodeJS.ProcessEnv = process.env,
): Promise<void> {
  if (!existsSync(folder)) return;
  if (process.platform === "win32") return recycle(folder, environment);
  const home = environment.HOME || homedir();
  if (process.platform === "darwin") return move(folder, freeName(join(home, ".Trash"), basename(folder)));

  const trash = join(environment.XDG_DATA_HOME || join(home, ".local/share"), "Trash");
  await mkdir(join(trash, "files"), { recursive: true, mode: 0o700 });
  await mkdir(join(trash, "info"), { recursive: true, mode: 0o700 });
  const target = freeName(join(trash, "files"), basename(folder));
  const info = join(trash, "info", `${basename(target)}.trashinfo`);
  const path = folder.split("/").map(encodeURIComponent).join("/");
  const deletedAt = new Date().toISOString().slice(0, 19);
  await writeFile(info, `[Trash Info]\nPath=${path}\nDeletionDate=${deletedAt}\n`, { flag: "wx" });
  await move(folder, target).catch(async (error: unknown) => {
    await rm(info, { force: true });
    throw error;
  });
}

/** The person's data may lie on another disk than their trash. */
async function move(folder: string, target: string): Promise<void> {
  try {
    await rename(folder, target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    try {
      await cp(folder, target, { recursive: true, verbatimSymlinks: true, filter: isCopyable });
    } catch (failure) {
      await rm(target, { recursive: true, force: true });
      throw failure;
    }
    await rm(folder, { recursive: true });
  }
}

function freeName(folder: string, name: string): string {
  for (let number = 1; ; number += 1) {
    const path = join(folder, number === 1 ? name : `${name} ${number}`);
    if (!existsSync(path)) return path;
  }
}

async function recycle(folder: string, environment: NodeJS.ProcessEnv): Promise<void> {
  const script =
    "Add-Type -AssemblyName Microsoft.VisualBasic; [Microsoft.VisualBasic.FileIO.FileSystem]::DeleteDirectory($env:MIVO_TRASH, 'OnlyErrorDialogs', 'SendToRecycleBin')";
  // The path goes beside the script, not into it.
  const env = { ...environment, MIVO_TRASH: folder };
  await promisify(execFile)("powershell.exe", ["-NoProfile", "-NonInteractive", "-Command", script], { env });
}
