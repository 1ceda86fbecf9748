import { win32 } from "node:path";
import type { HostShell } from "../host";
import { reportMainError } from "../process/errors";

interface DevRun {
  readonly platform: NodeJS.Platform;
  readonly packaged: boolean;
  readonly identity: {
    readonly title: string;
    readonly appUserModelId: string;
    readonly iconFile: (platform: NodeJS.Platform) => string;
  };
  readonly appData: string;
  readonly execPath: string;
  readonly appPath: string;
}

const START_MENU = "Microsoft/Windows/Start Menu/Programs";

/**
 * Windows shows notifications and a taskbar icon of its own only for an application with a Start-menu
 * entry, so a run from the sources writes one. Tells whether it did.
 */
export function writeDevShortcut(shell: Pick<HostShell, "writeShortcut">, run: DevRun): boolean {
  if (run.platform !== "win32" || run.packaged) return false;
  const { identity, execPath } = run;
  const name = `${win32.basename(execPath, ".exe")}.lnk`;
  const written = shell.writeShortcut(win32.join(run.appData, START_MENU, name), {
    target: execPath,
    args: `"${run.appPath}"`,
    description: identity.title,
    icon: identity.iconFile(run.platform),
    iconIndex: 0,
    userModelId: identity.appUserModelId,
  });
  if (!written) reportMainError(new Error("shortcut_write_failed"), { site: "main.shortcut.write" });
  return written;
}
