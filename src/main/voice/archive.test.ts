import { deflateRawSync, gzipSync } from "node:zlib";
import { packZip } from "@mivo/node/testing-zip";
import { packTar } from "@mivo/shared/values/tar";
import { expect, it } from "vitest";
import { extractVoiceExecutable } from "./archive";

const program = Buffer.from("program ".repeat(100));
const tar = (change: (bytes: Uint8Array) => void = () => {}) => {
  const bytes = packTar([
    { path: "README", content: Buffer.from("Read me") },
    { path: "mivo-voice", content: program },
  ]);
  change(bytes);
  return gzipSync(bytes);
};
const HEADER_AT = 1024;

const zip = (method: 0 | 8, content: Buffer, comment = "") =>
  packZip("mivo-voice", { method, content, size: program.length, comment });

it("takes the program out of either archive", () => {
  expect(extractVoiceExecutable(tar(), "tar", "mivo-voice", program.length)).toEqual(program);
  expect(extractVoiceExecutable(zip(0, program), "zip", "mivo-voice", program.length)).toEqual(program);
  const packed = deflateRawSync(program);
  expect(extractVoiceExecutable(zip(8, packed), "zip", "mivo-voice", program.length)).toEqual(program);
});

const MISSING = "Pinned voice executable missing";
const CASES: readonly (readonly [string, "tar" | "zip", Buffer, string])[] = [
  ["a link", "tar", tar((bytes) => bytes.fill("2".charCodeAt(0), HEADER_AT + 156, HEADER_AT + 157)), MISSING],
  ["a file in a folder", "tar", tar((bytes) => bytes.fill(97, HEADER_AT + 345, HEADER_AT + 346)), MISSING],
  ["a larger file", "tar", gzipSync(packTar([{ path: "mivo-voice", content: Buffer.alloc(999) }])), MISSING],
  ["a size that is a lie", "zip", zip(0, program.subarray(1)), "File missing"],
  ["a comment", "zip", zip(0, program, "comment"), "Invalid ZIP archive"],
];

it.each(CASES)("refuses an archive with %s", (_name, format, archive, message) => {
  expect(() => extractVoiceExecutable(archive, format, "mivo-voice", program.length)).toThrow(message);
});

it("unpacks no more than an archive may hold", () => {
  const bomb = gzipSync(Buffer.alloc(8 * 1024 * 1024));
  expect(() => extractVoiceExecutable(bomb, "tar", "mivo-voice", program.length)).toThrow();
});
