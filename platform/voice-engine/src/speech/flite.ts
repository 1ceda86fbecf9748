import { readFileSync } from "node:fs";
import type { Speaker } from "./speaker";

// Flite speaks English. It comes as a program that writes one file, which is kept in memory here.

interface Memory {
  readonly buffer: ArrayBuffer;
}

/** What is used of the engine's own object, which Node's types leave out. */
interface WebAssemblyParts {
  readonly Module: {
    new (code: Uint8Array): object;
    imports(program: object): readonly { readonly name: string }[];
  };
  readonly Instance: new (
    program: object,
    imports: object,
  ) => { readonly exports: { readonly memory: Memory; readonly _start: () => void } };
}
const { WebAssembly } = globalThis as unknown as { readonly WebAssembly: WebAssemblyParts };

const FOLDER = { fd: 3, type: 3 };
const OUTPUT = { fd: 4, type: 4 };
const OTHER_TYPE = 2;
const DONE = 0;
const BAD_FILE = 8;

class ProgramEnd extends Error {}

/** Runs the program with these arguments and gives what it wrote to its file. */
function run(program: object, args: readonly string[]): Buffer {
  const written: Buffer[] = [];
  const given = args.map((text) => Buffer.from(`${text}\0`));
  let memory: Memory = { buffer: new ArrayBuffer(0) };
  const view = () => new DataView(memory.buffer);
  const bytes = (start: number, length: number) => new Uint8Array(memory.buffer, start, length);
  const writeNumbers = (...pairs: readonly (readonly [at: number, value: number])[]) => {
    for (const [at, value] of pairs) view().setUint32(at, value, true);
    return DONE;
  };

  const calls: Record<string, (...numbers: number[]) => number> = {
    args_sizes_get: (count = 0, size = 0) =>
      writeNumbers([count, given.length], [size, Buffer.concat(given).length]),
    args_get(pointers = 0, texts = 0) {
      let at = texts;
      for (const [index, text] of given.entries()) {
        writeNumbers([pointers + 4 * index, at]);
        bytes(at, text.length).set(text);
        at += text.length;
      }
      return DONE;
    },
    fd_prestat_get: (fd, result = 0) =>
      fd === FOLDER.fd ? writeNumbers([result, 0], [result + 4, 1]) : BAD_FILE,
    fd_prestat_dir_name(_fd, result = 0) {
      bytes(result, 1).set(Buffer.from("/"));
      return DONE;
    },
    fd_fdstat_get(fd, result = 0) {
      bytes(result, 24).fill(0xff);
      const { type } = [FOLDER, OUTPUT].find((file) => file.fd === fd) ?? { type: OTHER_TYPE };
      return writeNumbers([result, type]);
    },
    path_open: (...numbers) => writeNumbers([numbers[8] ?? 0, OUTPUT.fd]),
    fd_write(fd, pieces = 0, count = 0, result = 0) {
      let total = 0;
      for (let piece = pieces; piece < pieces + 8 * count; piece += 8) {
        const length = view().getUint32(piece + 4, true);
        if (fd === OUTPUT.fd) written.push(Buffer.from(bytes(view().getUint32(piece, true), length)));
        total += length;
      }
      return writeNumbers([result, total]);
    },
    fd_close: () => DONE,
    proc_exit() {
      throw new ProgramEnd();
    },
  };
  const names = WebAssembly.Module.imports(program).map(({ name }) => name);
  const system = Object.fromEntries(names.map((name) => [name, calls[name] ?? (() => BAD_FILE)]));
  const { exports } = new WebAssembly.Instance(program, { wasi_snapshot_preview1: system });
  memory = exports.memory;
  try {
    exports._start();
  } catch (error) {
    if (!(error instanceof ProgramEnd)) throw error;
  }
  return Buffer.concat(written);
}

const RATE_AT = 24;
const HEADER_BYTES = 44;

/** Letters that it does not know as the ones it does. */
const plain = (text: string) =>
  text
    .replace(/[‘’]/g, "'")
    .normalize("NFKD")
    .replace(/[^\n -~]/g, " ");

export function openFlite(model: string): (voice: string) => Speaker {
  const program = new WebAssembly.Module(readFileSync(model));
  return (voice) => (sentence, speed, hear) => {
    const pace = `duration_stretch=${1 / speed}`;
    const wave = run(program, [
      "flite",
      "-voice",
      voice,
      "--setf",
      pace,
      "-t",
      plain(sentence),
      "-o",
      "/speech",
    ]);
    const samples = wave.buffer.slice(wave.byteOffset + HEADER_BYTES, wave.byteOffset + wave.length);
    hear(new Int16Array(samples), wave.readUInt32LE(RATE_AT));
  };
}
