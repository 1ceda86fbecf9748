import { createReadStream } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import { createGunzip } from "node:zlib";
import { readTarHeader, TAR_BLOCK, tarRoom } from "@mivo/shared/values/tar";
import { reportMainError } from "../process/errors";

// An archive that may hold exactly one thing: the program whose name and size are known before.

/** The most zeros behind the program: its padding and the blocks that end an archive. */
const TAR_TRAILER_LIMIT = 32_768;

/** Fails unless the header describes the one regular file that is expected. */
export function checkTarEntry(header: Buffer, entryName: string, size: number): void {
  const found = readTarHeader(header);
  if (found.name !== entryName || found.prefix !== "" || found.kind !== "file")
    throw new Error("Expected the pinned regular executable in the archive");
  if (found.size !== size) throw new Error("Archive entry size mismatch");
}

async function writeAll(file: FileHandle, bytes: Buffer): Promise<void> {
  for (let at = 0; at < bytes.length; ) {
    const { bytesWritten } = await file.write(bytes, at);
    if (bytesWritten === 0) throw new Error("Short write to the Antigravity executable");
    at += bytesWritten;
  }
}

/** Takes the one file of a compressed archive out of it; fails on an archive that holds anything else. */
export async function extractPinnedEntry(
  archive: string,
  entryName: string,
  size: number,
  target: string,
  signal: AbortSignal,
): Promise<void> {
  const file = await open(target, "wx", 0o700);
  let header = Buffer.alloc(0);
  let written = 0;
  let trailing = 0;
  /** A pipeline may tell of the streams that it ended over this, and not of this. */
  let fault: unknown;

  async function take(chunk: Buffer): Promise<void> {
    const missing = TAR_BLOCK - header.length;
    if (missing > 0) {
      header = Buffer.concat([header, chunk.subarray(0, missing)]);
      if (header.length < TAR_BLOCK) return;
      checkTarEntry(header, entryName, size);
    }
    const body = chunk.subarray(missing);
    const content = body.subarray(0, size - written);
    await writeAll(file, content);
    written += content.length;
    const trailer = body.subarray(content.length);
    trailing += trailer.length;
    if (trailing > TAR_TRAILER_LIMIT || trailer.some((byte) => byte !== 0))
      throw new Error("Unexpected data after the pinned archive entry");
  }

  try {
    await pipeline(
      createReadStream(archive),
      createGunzip(),
      async (chunks: AsyncIterable<Buffer>) => {
        try {
          for await (const chunk of chunks) await take(chunk);
        } catch (error) {
          fault = error;
          throw error;
        }
      },
      { signal },
    );
    const padding = tarRoom(size) - size;
    if (header.length < TAR_BLOCK || written < size || trailing < padding + 2 * TAR_BLOCK)
      throw new Error("Archive executable is incomplete");
  } catch (error) {
    await file.close().catch((closing: unknown) => {
      reportMainError(closing, { site: "main.engine.zip.cleanup" });
    });
    throw fault ?? error;
  }
  await file.close();
}
