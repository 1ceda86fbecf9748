import { gzipSync } from "node:zlib";

const BLOCK = 512;

/** One file as a tar archive holds it. */
function tarEntry(name: string, content: Buffer): Buffer {
  const header = Buffer.alloc(BLOCK);
  const octal = (value: number, length: number) => `${value.toString(8).padStart(length - 1, "0")}\0`;
  header.write(name, 0);
  header.write(octal(0o644, 8), 100);
  header.write(octal(0, 8), 108);
  header.write(octal(0, 8), 116);
  header.write(octal(content.length, 12), 124);
  header.write(octal(0, 12), 136);
  header.write("        0", 148);
  header.write("ustar\x0000", 257);
  const sum = header.reduce((total, byte) => total + byte, 0);
  header.write(`${sum.toString(8).padStart(6, "0")}\0 `, 148);
  return Buffer.concat([header, content, Buffer.alloc((BLOCK - (content.length % BLOCK)) % BLOCK)]);
}

const tarball = (...entries: readonly Buffer[]) =>
  gzipSync(Buffer.concat([...entries, Buffer.alloc(2 * BLOCK)]));

/** One member of the "ar" archive that a Debian package is. */
function member(name: string, content: Buffer): Buffer {
  const header = [name.padEnd(16), "0".padEnd(12), "0".padEnd(6), "0".padEnd(6), "100644".padEnd(8)];
  const padding = content.length % 2 ? "\n" : "";
  return Buffer.concat([
    Buffer.from(`${header.join("")}${String(content.length).padEnd(10)}\`\n`),
    content,
    Buffer.from(padding),
  ]);
}

export interface PackageOptions {
  readonly name: string;
  readonly version: string;
  readonly description: string;
}

/** A real Debian package with no files but a line of documentation. */
export function debianPackage({ name, version, description }: PackageOptions): Buffer {
  const control = [
    `Package: ${name}`,
    // Debian sorts what follows "~" before the finished version.
    `Version: ${version.replace("-", "~")}`,
    "Architecture: all",
    "Maintainer: Mivo <mivo@localhost>",
    `Description: ${description}`,
    "",
  ].join("\n");
  return Buffer.concat([
    Buffer.from("!<arch>\n"),
    member("debian-binary", Buffer.from("2.0\n")),
    member("control.tar.gz", tarball(tarEntry("./control", Buffer.from(control)))),
    member(
      "data.tar.gz",
      tarball(tarEntry(`./usr/share/doc/${name}/README`, Buffer.from(`${description}\n`))),
    ),
  ]);
}
