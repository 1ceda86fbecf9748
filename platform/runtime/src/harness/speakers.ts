import { readFileSync } from "node:fs";
import { join } from "node:path";
import { parseJson } from "@mivo/shared/values/json";
import { z } from "zod";
import type { AiApp } from "./apps";
import { type Environment, findCommand, versionsIn } from "./environment";

/** What speaks the protocol for an app: the app itself, or a program between it and Mivo. */
export interface Speaker {
  readonly path: string;
  readonly args: readonly string[];
  /** Mivo has installed it, and it does not bring the app along. */
  readonly isAdapter: boolean;
}

/** The application brings adapters in the version with which Mivo was tried: they go before any other. */
export function findSpeaker({ speaks: [command, ...args] }: AiApp, environment: Environment): Speaker | null {
  const script = adapterScript(command, environment);
  // Our own Node.js runs it: there may be no other.
  if (script !== null) return { path: process.execPath, args: [script, ...args], isAdapter: true };
  const path = findCommand(command, environment);
  return path === null ? null : { path, args, isAdapter: false };
}

const ManifestSchema = z.object({ dependencies: z.record(z.string(), z.string()) });
const PackageSchema = z.object({ bin: z.record(z.string(), z.string()) });

function adapterScript(command: string, { MIVO_RUNTIME_DIR }: Environment): string | null {
  if (!MIVO_RUNTIME_DIR) return null;
  for (const app of ["claude", "codex"]) {
    const folder = join(MIVO_RUNTIME_DIR, "engines", "adapters", app);
    for (const version of versionsIn(folder)) {
      const manifest = ManifestSchema.safeParse(readJson(join(version, "package.json"))).data;
      for (const name of Object.keys(manifest?.dependencies ?? {})) {
        const home = join(version, "node_modules", name);
        const script = PackageSchema.safeParse(readJson(join(home, "package.json"))).data?.bin[command];
        if (script !== undefined) return join(home, script);
      }
    }
  }
  return null;
}

function readJson(file: string): unknown {
  try {
    return parseJson(readFileSync(file, "utf8"));
  } catch {
    return undefined;
  }
}
