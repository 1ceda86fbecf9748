import { expect, it } from "vitest";
import { fitsTar, packTar, unpackTar } from "./tar";

const content = new TextEncoder().encode("text");

it("packs long paths, and unpacks no links", () => {
  const files = [
    { path: `${"folder/".repeat(20)}file.md`, content },
    { path: "øre.md", content: new Uint8Array() },
  ];
  const archive = packTar(files);
  expect(unpackTar(archive)).toEqual(files);
  archive[156] = "2".charCodeAt(0);
  expect(() => unpackTar(archive)).toThrow("no plain file");
  expect(fitsTar(`${"x".repeat(200)}/file.md`)).toBe(false);
});

it.each(["-0000001000", "77777777777", "0x000000010", ""])(
  "refuses a file that says to have %j bytes",
  (size) => {
    const archive = packTar([{ path: "a", content }]);
    archive.set(new TextEncoder().encode(size.padEnd(12, "\0")), 124);
    expect(() => unpackTar(archive)).toThrow("no tar archive");
  },
);
