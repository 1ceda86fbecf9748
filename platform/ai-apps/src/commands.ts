import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ENGINE_IDS, type EngineId } from "@mivo/shared/records/product-fields";
import { SCRIPTED_APPS } from "./apps";

export interface CommandOptions {
  /** The built program that plays every app. */
  readonly program: string;
  readonly stateFolder: string;
  readonly apps?: readonly EngineId[];
  readonly platform?: NodeJS.Platform;
}

const shellQuoted = (text: string) => `'${text.replaceAll("'", "'\\''")}'`;

/** Writes a command for each app into a folder that can then stand first on PATH. */
export function writeCommands(folder: string, options: CommandOptions): void {
  const { program, stateFolder, apps = ENGINE_IDS, platform = process.platform } = options;
  const onWindows = platform === "win32";
  const write = (name: string, args: string) => {
    const path = join(folder, onWindows ? `${name}.cmd` : name);
    writeFileSync(
      path,
      onWindows
        ? `@echo off\r\nset "MIVO_AI_APPS_STATE=${stateFolder}"\r\n"${process.execPath}" "${program}" ${args} %*\r\n`
        : `#!/bin/sh\nMIVO_AI_APPS_STATE=${shellQuoted(stateFolder)} exec ${shellQuoted(process.execPath)} ${shellQuoted(program)} ${args} "$@"\n`,
    );
    chmodSync(path, 0o755);
  };
  mkdirSync(folder, { recursive: true });
  for (const app of apps) {
    const { command, protocolCommand } = SCRIPTED_APPS[app];
    write(command, app);
    if (protocolCommand) write(protocolCommand, `${app} acp`);
  }
}
