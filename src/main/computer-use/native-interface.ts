import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";

/** A function of the system; as `async` it runs beside this process and tells when it is done. */
export interface NativeFunction {
  (...args: readonly unknown[]): unknown;
  async(...args: readonly unknown[]): void;
}

interface NativeLibrary {
  func(definition: string): NativeFunction;
}

/** The module that calls the system's own libraries. */
export interface NativeInterface {
  load(library: string): NativeLibrary;
  proto(definition: string): unknown;
  decode(pointer: unknown, offset: number, type: string): unknown;
  call(pointer: unknown, prototype: unknown, ...args: readonly unknown[]): unknown;
  sizeof(type: string): number;
}

const OPERATIONS = ["load", "proto", "decode", "call", "sizeof"] as const;

/** It comes with dictation, and only there. */
export function loadNativeInterface(resourceFolder: string): NativeInterface {
  const folder = join(resourceFolder, "dictation");
  const [path = folder] = ["koffi", "node_modules/koffi"]
    .map((name) => join(folder, name))
    .filter(existsSync);
  const loaded = createRequire(import.meta.url)(path) as NativeInterface;
  if (OPERATIONS.some((name) => typeof loaded[name] !== "function"))
    throw new Error("The native interface lacks what is needed");
  return loaded;
}
