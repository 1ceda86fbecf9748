import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { quoteForShell } from "@mivo/node/shell-quote";
import { ENGINE_IDS, type EngineId } from "@mivo/shared/records/product-fields";
import { SCRIPTED_APPS } from "./apps";

export interface CommandOptions {
  /** The built program that plays every app. */
  readonly program: string;
  readonly stateFolder: string;
  readonly apps?: readonly EngineId[];
  readonly platform?: NodeJS.Platform;
}

/** Stands in every command that is written here, and in no real app. */
const MARK = "MIVO_AI_APPS_STATE";

/** What stands in the file that starts the program with these arguments before the person's own. */
export function commandText({ program, stateFolder, platform }: CommandOptions, args: string): string {
  if (platform === "win32")
    return `@echo off\r\nset "${MARK}=${stateFolder}"\r\n"${process.execPath}" "${program}" ${args} %*\r\n`;
  const start = [process.execPath, program].map(quoteForShell).join(" ");
  return `#!/bin/sh\n${MARK}=${quoteForShell(stateFolder)} exec ${start} ${args} "$@"\n`;
}

/** Writes a command for each app into a folder that can then stand first on PATH. */
export function writeCommands(folder: string, options: CommandOptions): void {
  const { apps = ENGINE_IDS, platform = process.platform } = options;
  const write = (name: string, args: string) => {
    const path = join(folder, platform === "win32" ? `${name}.cmd` : name);
    if (existsSync(path) && !readFileSync(path, "latin1").includes(MARK))
      throw new Error(`${path} is a real app and stays as it is`);
    writeFileSync(path, commandText({ ...options, platform }, args));
    chmodSync(path, 0o755);
  };
  mkdirSync(folder, { recursive: true });
  for (const app of apps) {
    const { command, protocolCommand } = SCRIPTED_APPS[app];
    write(command, app);
    if (protocolCommand) write(protocolCommand, `${app} acp`);
  }
}
