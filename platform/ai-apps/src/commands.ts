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

/** What stands in the file that starts a scripted app under its own name. */
export function launcherText(app: EngineId, { program, stateFolder, platform }: CommandOptions): string {
  if (platform === "win32")
    return `@echo off\r\nset "MIVO_AI_APPS_STATE=${stateFolder}"\r\n"${process.execPath}" "${program}" ${app} %*\r\n`;
  const state = `MIVO_AI_APPS_STATE=${shellQuoted(stateFolder)}`;
  return `#!/bin/sh\n${state} exec ${shellQuoted(process.execPath)} ${shellQuoted(program)} ${app} "$@"\n`;
}

/** Writes a command for each app into a folder that can then stand first on PATH. */
export function writeCommands(folder: string, options: CommandOptions): void {
  const { apps = ENGINE_IDS, platform = process.platform } = options;
  mkdirSync(folder, { recursive: true });
  for (const app of apps) {
    const path = join(folder, `${SCRIPTED_APPS[app].command}${platform === "win32" ? ".cmd" : ""}`);
    writeFileSync(path, launcherText(app, { ...options, platform }));
    chmodSync(path, 0o755);
  }
}
