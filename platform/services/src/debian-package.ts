import { gzipSync } from "node:zlib";
import { packTar } from "@mivo/shared/values/tar";

const tarball = (path: string, text: string) => gzipSync(packTar([{ path, content: Buffer.from(text) }]));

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

interface PackageOptions {
  readonly name: string;
  readonly version: string;
  readonly description: string;
}

/** A real Debian package with no files but a line of documentation, in a folder that is there: it brings none. */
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
    member("control.tar.gz", tarball("./control", control)),
    member("data.tar.gz", tarball(`./usr/share/doc/${name}.txt`, `${description}\n`)),
  ]);
}
