import type { Stats } from "node:fs";
import { open, stat } from "node:fs/promises";
import { isAbsolute, posix, win32 } from "node:path";
import { fileURLToPath } from "node:url";
import type { LocalPathReply } from "@mivo/shared/bridge/folders";
import { folderRequests } from "@mivo/shared/bridge/requests/folders";
import { recordLocalPathActivity } from "@mivo/shared/report/activity";
import type { NativeLocalPathFailure } from "@mivo/shared/report/breadcrumbs";
import { registerChannel } from "../app/request-channel";
import { NetworkFolderError, resolveLocalPath } from "../folders/links";
import type { HostChannels, HostShell } from "../host";
import { errorCode, reportMainError } from "../process/errors";
import { isProgram } from "./programs";

/** The absolute path that a link in a chat names; none for a relative one without a folder to count from. */
export function decodeLocalPath(
  link: string,
  base: string | undefined,
  platform: NodeJS.Platform,
): string | undefined {
  const windows = platform === "win32";
  const rules = windows ? win32 : posix;
  let path = /^file:/i.test(link) ? fileURLToPath(link, { windows }) : decodeURIComponent(link);
  if (path.includes("\0")) throw new Error("Invalid local path");
  if (windows) path = path.replace(/^\/(?=[a-z]:)/i, "");
  if (!rules.isAbsolute(path)) return base && rules.isAbsolute(base) ? rules.resolve(base, path) : undefined;
  const normal = rules.normalize(path);
  const isRoot = normal === rules.parse(normal).root;
  return windows && !isRoot ? normal.replace(/\\$/, "") : normal;
}

type Outcome = NativeLocalPathFailure["open_outcome"];
type TargetKind = NativeLocalPathFailure["target_kind"];

/** Opens documents, and shows folders and programs where they lie, as links in a chat ask for it. */
export function registerOpenLocalPathIpc(
  channels: HostChannels,
  shell: Pick<HostShell, "openPath" | "showInFolder">,
): void {
  const refuse = (cwd: string | undefined, open_outcome: Outcome, target_kind: TargetKind = "unknown") => {
    const cwd_state = cwd === undefined ? "absent" : isAbsolute(cwd) ? "absolute" : "relative";
    recordLocalPathActivity({ cwd_state, target_kind, open_outcome });
    return { ok: false };
  };

  registerChannel(channels, folderRequests.openLocalPath, {
    refuse: (): LocalPathReply => refuse(undefined, "invalid_request"),
    async handle({ path: link, cwd }): Promise<LocalPathReply> {
      let path: string | undefined;
      try {
        path = decodeLocalPath(link, cwd, process.platform);
      } catch {
        return refuse(cwd, "decode_failed");
      }
      if (path === undefined) return refuse(cwd, "no_base");

      let kind: TargetKind = "unknown";
      try {
        // A coworker may have written the link: looking at it must not reach another computer.
        const real = await resolveLocalPath(path);
        const target = await stat(path);
        kind = kindOf(target);
        if (kind === "other") return refuse(cwd, "unsupported_target", kind);
        // A link must start nothing, whatever its text promises; on macOS a folder can be a program, too.
        const names = [path, real].map((name) => isProgram(name, target.mode, process.platform));
        const runs =
          names.includes(true) || (kind === "file" && names.includes(null) && !(await isText(path)));
        if (kind === "directory" || runs) shell.showInFolder(path);
        else await openFile(path, shell);
        return { ok: true };
      } catch (error) {
        if (error instanceof NetworkFolderError) return refuse(cwd, "unsupported_target");
        if (kind === "unknown" && MISSING_CODES.includes(errorCode(error))) return refuse(cwd, "missing");
        reportMainError(error, { site: "main.local_path.open" });
        return refuse(cwd, "shell_failed", kind);
      }
    },
  });
}

const MISSING_CODES = ["ENOENT", "ENOTDIR", "ENAMETOOLONG"];

/** Such as "Makefile" or "LICENSE". The system goes by what stands at the beginning then, and starts nothing for a plain text. */
async function isText(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(BEGINNING), 0, BEGINNING, 0);
    return !/^(?:#!|\s*\[)|\0/.test(buffer.toString("latin1", 0, bytesRead));
  } finally {
    await file.close();
  }
}
const BEGINNING = 1024;

const kindOf = (target: Stats): TargetKind =>
  target.isDirectory() ? "directory" : target.isFile() ? "file" : "other";

async function openFile(path: string, { openPath }: Pick<HostShell, "openPath">): Promise<void> {
  const problem = await openPath(path);
  if (problem) throw new Error(problem);
}
