import { existsSync, readFileSync, realpathSync, writeFileSync } from "node:fs";
import { basename, delimiter, isAbsolute, join } from "node:path";
import { digestOf } from "@mivo/node/digest";
import { AI_APPS } from "./apps";
import type { Environment } from "./environment";
import { PROGRAM_CHECK } from "./gate-programs";
import { placeFile } from "./place-file";

// What a fence holds of limits on programs and hosts, whatever a script does to reach them: such a program is replaced by one
// that asks before it runs it, and such a host has no address.

/** All else runs through these, the AI app among it. */
const INTERPRETERS = /^(?:node|bun|deno|python[\d.]*|ruby|perl|php|java|(?:ba|da|z|k|fi)?sh|env|busybox)$/;
const APPS = Object.values(AI_APPS).flatMap(({ command, speaks: [speaker] }) => [command, speaker]);
/** It hands a program the name by which it was called, which some go by. */
const SHELL = "/bin/bash";
const HOSTS = "/etc/hosts";

export interface Held {
  /** By their names. */
  readonly programs: readonly string[];
  readonly hosts: readonly string[];
}

/** Their files, wherever the environment finds them. One that has another name stands for many programs. */
function placesOf(name: string, { PATH = "" }: Environment): readonly string[] {
  if (!/^[\w.+-]+$/.test(name) || INTERPRETERS.test(name) || APPS.includes(name)) return [];
  const found = PATH.split(delimiter)
    .filter(isAbsolute)
    .map((folder) => join(folder, name))
    .filter((path) => existsSync(path))
    .map((path) => realpathSync(path));
  return [...new Set(found)].filter((path) => basename(path) === name);
}

/** The words of a fence that hold all this. `hooks` is a folder that can only be read there. */
export function holdInFence(
  { programs, hosts }: Held,
  hooks: string,
  environment: Environment,
): readonly string[] {
  const folder = join(hooks, "programs");
  const words: string[] = [];
  for (const path of existsSync(SHELL) ? programs.flatMap((name) => placesOf(name, environment)) : []) {
    const name = digestOf(path).slice(0, 16);
    const own = join(folder, name);
    const check = placeFile(folder, "check.mjs", PROGRAM_CHECK);
    const standIn = `#!${SHELL}\n"${process.execPath}" "${check}" "\${0##*/}" "$@" </dev/null || exit 126\nexec -a "$0" "${own}" "$@"\n`;
    const asking = placeFile(folder, `${name}.sh`, standIn, 0o700);
    // The program itself is there in the fence alone.
    if (!existsSync(own)) writeFileSync(own, "", { mode: 0o600 });
    words.push("--ro-bind", path, own, "--ro-bind", asking, path);
  }
  if (hosts.length > 0 && existsSync(HOSTS)) {
    const lines = hosts.flatMap((host) => [`0.0.0.0 ${host} www.${host}`, `:: ${host} www.${host}`]);
    const text = `${lines.join("\n")}\n${readFileSync(HOSTS, "utf8")}`;
    const file = placeFile(folder, `hosts-${digestOf(text).slice(0, 16)}`, text, 0o644);
    words.push("--ro-bind", file, realpathSync(HOSTS));
  }
  return words;
}
