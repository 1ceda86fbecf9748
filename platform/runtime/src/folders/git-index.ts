import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";

// The list of files that git keeps for a folder, read without starting git: that would already run what its settings name.

/** What stands in it for a submodule in place of a file's mode. */
const SUBMODULE = 0o160000;
const MODE = Buffer.from([0, 0, 0xe0, 0]);

/** Before the name of a file stand 40 bytes, a hash and two bytes of flags, which may tell of two more. */
function* readSubmodules(index: Buffer, hash: number): Generator<string> {
  const version = index.readUInt32BE(4);
  const count = index.readUInt32BE(8);
  let name: Buffer = Buffer.alloc(0);
  let at = 12;
  for (let entry = 0; entry < count; entry++) {
    const mode = index.readUInt32BE(at + 24);
    let from = at + 40 + hash;
    from += index.readUInt16BE(from) & 0x4000 ? 4 : 2;
    let shared = 0;
    if (version === 4) {
      // How much of the name before does not count here, in seven bits a byte.
      let byte = index.readUInt8(from++);
      let dropped = byte & 127;
      while (byte & 128) {
        byte = index.readUInt8(from++);
        dropped = ((dropped + 1) << 7) + (byte & 127);
      }
      shared = name.length - dropped;
    }
    const end = index.indexOf(0, from);
    if (end < 0) return;
    const own = index.subarray(from, end);
    name = shared > 0 ? Buffer.concat([name.subarray(0, shared), own]) : own;
    if (mode === SUBMODULE) yield name.toString();
    at = version === 4 ? end + 1 : at + ((end - at + 8) & ~7);
  }
}

/** Hashes have one of two lengths. With the wrong one the rest makes no sense, and names nothing that is there. */
function* submodulesOf(index: Buffer): Generator<string> {
  for (const hash of [20, 32])
    try {
      yield* readSubmodules(index, hash);
    } catch (error) {
      if (!(error instanceof RangeError)) throw error;
    }
}

interface Known {
  readonly state: string;
  readonly names: readonly string[];
}
/** Large repositories are looked at before each message. */
const known = new Map<string, Known>();
const MAX_KNOWN = 50;

/** The submodules of a repository, as paths below its top. `kept`: where git keeps it. */
export const submodulesIn = (kept: string): readonly string[] =>
  // A part of the list may lie in a file of its own.
  namesIn(kept)
    .filter((name) => /^(?:index$|sharedindex\.)/.test(name))
    .flatMap((name) => listedIn(join(kept, name)));

function listedIn(path: string): readonly string[] {
  try {
    const found = statSync(path);
    // To read a pipe would take for ever.
    if (!found.isFile()) return [];
    const { mtimeMs, ctimeMs, size } = found;
    const state = JSON.stringify([mtimeMs, ctimeMs, size]);
    const before = known.get(path);
    if (before?.state === state) return before.names;
    const index = readFileSync(path);
    const names = index.includes(MODE) ? [...submodulesOf(index)] : [];
    known.set(path, { state, names });
    for (const oldest of known.keys()) if (known.size > MAX_KNOWN) known.delete(oldest);
    return names;
  } catch {
    return [];
  }
}

/** Nothing for what is no folder, or is closed. */
export function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
