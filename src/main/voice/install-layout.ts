/*
 * Manages the files of one release on disk: where they lie, whether they match their pinned size
 * and SHA-256, and how they reach their place from a download, an archive or an older release.
 * Verification leaves a proof in a shared map, and moving a partial or older file needs a proof
 * that still fits the file, so verify comes before move. Folders above a file are looked at again
 * after long steps, since they could have been replaced meanwhile. Invalidating drops the proofs
 * and makes running checks fail.
 */
import { createHash } from "node:crypto";
import { type BigIntStats, constants } from "node:fs";
import { lstat, mkdir, open, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import type { PinnedFetch } from "../files/pinned-download";
import { availableBytes, NO_LINKS, partialSize } from "../files/resumed-download";
import { isAlreadyExistsError, isMissingFileError } from "../process/errors";
import { type ArchiveFormat, extractVoiceExecutable } from "./archive";
import { downloadVoiceFile, VoiceDownloadError } from "./download-file";
import type { ReleaseDownload, ReleaseFile, VoicePlatform } from "./release";

interface LayoutOptions {
  /** The folder of all releases. */
  readonly root: string;
  /** The folder of this one. */
  readonly folder: string;
  readonly platform: VoicePlatform;
  readonly freeBytes?: () => Promise<number>;
}

/**
 * Looks at a link itself and not at its target, which is how links are noticed further down. A
 * missing file is null; other errors go to the caller. The bigint form gives times in nanoseconds.
 */
const lookAt = async (path: string): Promise<BigIntStats | null> => {
  try {
    return await lstat(path, { bigint: true });
  } catch (error) {
    if (isMissingFileError(error)) return null;
    throw error;
  }
};

/** Stays as it is when a file moves. */
const identityOf = ({ dev, ino, size, mtimeNs }: BigIntStats) => [dev, ino, size, mtimeNs].join(":");
/** Changes with whatever happens to a file. */
const proofOf = (file: BigIntStats, { sha256 }: ReleaseFile) =>
  [identityOf(file), file.ctimeNs, sha256].join(":");

/**
 * Reads in pieces of 1 MiB, so a large model is never held in memory as a whole.
 */
async function digestOf(path: string): Promise<string> {
  const file = await open(path, constants.O_RDONLY | NO_LINKS);
  const hash = createHash("sha256");
  for await (const chunk of file.createReadStream({ highWaterMark: 1024 * 1024 })) hash.update(chunk);
  return hash.digest("hex");
}

const isDigest = (bytes: Buffer, sha256: string) =>
  createHash("sha256").update(bytes).digest("hex") === sha256;

export type VoiceInstallLayout = ReturnType<typeof createVoiceInstallLayout>;

/** Where a release's files lie, and whether they are the right ones. Follows no links, and hashes a file once. */
export function createVoiceInstallLayout({ root, folder, platform, ...options }: LayoutOptions) {
  const { freeBytes = () => availableBytes(folder) } = options;
  const format: ArchiveFormat = platform === "win32-x64" ? "zip" : "tar";
  /** By path, of the files whose digest was right. */
  const proofs = new Map<string, string>();
  // Checks under way, by path and proof, so that callers who ask at the same time share one
  // reading of the file.
  const hashing = new Map<string, Promise<boolean>>();
  // Goes up when proofs are invalidated; a check that began under a lower number must not count.
  let generation = 0;

  const path = (file: ReleaseFile, base = folder) => join(base, ...file.path.split("/"));
  const partial = (file: ReleaseFile) => `${path(file)}.part`;

  /** Whether all folders above a file are there, and folders of ours. */
  async function ownedParents(file: ReleaseFile, create: boolean, base = folder): Promise<boolean> {
    let below = base;
    const parents = file.path.split("/").slice(0, -1);
    // From the top down: for "styles/Heart" this is the root, the release's folder and its
    // "styles". A parent is thus known to be a real folder before anything below it is looked at
    // or made.
    const chain = [root, base, ...parents.map((name) => (below = join(below, name)))];
    for (const parent of chain) {
      let found = await lookAt(parent);
      if (!found) {
        if (!create) return false;
        // Another call may make the same folder between the look and this line. That is no
        // failure, but what lies there is looked at once more.
        await mkdir(parent, { mode: 0o700 }).catch((error) => {
          if (!isAlreadyExistsError(error)) throw error;
        });
        found = await lookAt(parent);
      }
      // A link or a plain file in the chain throws, even when the caller asked for no creation;
      // false means just that a folder is missing.
      if (!found?.isDirectory()) throw new VoiceDownloadError("storage");
    }
    return true;
  }

  async function requireParents(file: ReleaseFile, base = folder): Promise<void> {
    if (!(await ownedParents(file, false, base))) throw new VoiceDownloadError("storage");
  }

  // The digest alone is not enough: the file must also have the same proof after the reading as
  // before it, or it may have changed while it was read.
  async function hash(at: string, file: ReleaseFile, base: string, proof: string): Promise<boolean> {
    const started = generation;
    const digest = await digestOf(at);
    await requireParents(file, base);
    const now = await lookAt(at);
    const isRight =
      generation === started && now !== null && proofOf(now, file) === proof && digest === file.sha256;
    if (isRight) proofs.set(at, proof);
    return isRight;
  }

  /** Whether the pinned file lies there. */
  async function verify(at: string, file: ReleaseFile, base = folder): Promise<boolean> {
    if (!(await ownedParents(file, false, base))) return false;
    const found = await lookAt(at);
    if (found && !found.isFile()) throw new VoiceDownloadError("storage");
    // A file of another size is refused here, without the cost of hashing it.
    if (!found || found.size !== BigInt(file.size)) return false;
    const proof = proofOf(found, file);
    if (proofs.get(at) === proof) return true;
    const key = `${at}\0${proof}`;
    const running = hashing.get(key);
    if (running) return running;
    // After an invalidation a newer check may stand under the same key, so a check removes the
    // entry only if it is still its own.
    const own = hash(at, file, base, proof).finally(() => {
      if (hashing.get(key) === own) hashing.delete(key);
    });
    hashing.set(key, own);
    return own;
  }

  /** Moves a file that was verified to its place in this release. */
  async function moveVerified(from: string, file: ReleaseFile, signal: AbortSignal): Promise<boolean> {
    await requireParents(file);
    const before = await lookAt(from);
    // Needs an earlier successful verify of this path, and a file unchanged since then. Otherwise
    // nothing is moved.
    if (!before || proofs.get(from) !== proofOf(before, file)) return false;
    signal.throwIfAborted();
    const to = path(file);
    try {
      await rename(from, to);
    } catch (error) {
      if (isMissingFileError(error)) return false;
      throw error;
    }
    proofs.delete(from);
    // The time of its last change moves with a file.
    const after = await lookAt(to);
    // A rename can change ctime, which would void the old proof. If device, inode, size and mtime
    // are still the same, the proof is renewed with the new ctime, and the verify below need not
    // hash again. If they differ, it does.
    if (after && identityOf(after) === identityOf(before)) proofs.set(to, proofOf(after, file));
    return verify(to, file);
  }

  /** The first of some older releases' folders that has the file. */
  async function cachedRoot(file: ReleaseFile, folders: readonly string[]): Promise<string | null> {
    for (const older of folders) {
      // An older folder with a link or something odd in it counts as not having the file, and the
      // search goes on. Other errors end it.
      const isThere = verify(path(file, older), file, older).catch((error) => {
        if (error instanceof VoiceDownloadError) return false;
        throw error;
      });
      if (await isThere) return older;
    }
    return null;
  }

  return {
    path: (file: ReleaseFile) => path(file),
    partial,
    ownedParents,
    requireParents,
    verify: (file: ReleaseFile) => verify(path(file), file),
    cachedRoot,

    movePartial: (file: ReleaseFile, signal: AbortSignal) => moveVerified(partial(file), file, signal),

    async removePartial(file: ReleaseFile): Promise<void> {
      // Where a parent folder is missing there can be no partial file, so nothing is done.
      if (await ownedParents(file, false)) await rm(partial(file), { force: true });
    },

    /** Fails when there is no room for what the files still need, and something more. */
    async requireSpace(files: readonly ReleaseFile[], extra: number): Promise<void> {
      let needed = extra;
      for (const file of files) {
        await ownedParents(file, true);
        // With 300,000 bytes there of a file of 700,000, 400,000 are still needed. A partial file
        // larger than its target counts as zero and does not lower the sum.
        needed += Math.max(0, file.size - (await partialSize(partial(file), VoiceDownloadError)));
      }
      if ((await freeBytes()) < needed) throw new VoiceDownloadError("space");
    },

    /** Downloads a file and checks it; it stays a partial file. */
    async receive(
      fetch: PinnedFetch,
      file: ReleaseDownload,
      signal: AbortSignal,
      onProgress: (bytes: number) => void,
      onVerify: () => void,
    ): Promise<void> {
      // Makes no folders itself: they must be there already, as they are after requireSpace for
      // the same file.
      await requireParents(file);
      await downloadVoiceFile(fetch, file, partial(file), signal, () => requireParents(file), onProgress);
      onVerify();
      // The partial file stays in place when this throws, so dropping it is left to the caller.
      if (!(await verify(partial(file), file))) throw new VoiceDownloadError("verification");
      signal.throwIfAborted();
    },

    /** Installs the program from its downloaded archive, which goes. */
    async installArchive(archive: ReleaseFile, executable: ReleaseFile, signal: AbortSignal): Promise<void> {
      await requireParents(archive);
      const source = await open(partial(archive), constants.O_RDONLY | NO_LINKS);
      const packed = await source.readFile().finally(() => source.close());
      // The bytes that are hashed are the very ones that are unpacked, so a change to the file on
      // disk after the reading has no effect.
      const program = programIn(packed, archive, executable, format);
      await ownedParents(executable, true);
      const unpacked = partial(executable);
      // The "wx" below refuses a file that exists, so what an interrupted install left has to go
      // first.
      await rm(unpacked, { force: true });
      try {
        const target = await open(unpacked, "wx", 0o700);
        await target.writeFile(program).finally(() => target.close());
        signal.throwIfAborted();
        await requireParents(executable);
        // The program appears under its final name only when it is written in full.
        await rename(unpacked, path(executable));
      } finally {
        await rm(unpacked, { force: true });
      }
      // The archive goes last: if an earlier step fails, it is still there for another try.
      await rm(partial(archive), { force: true });
      proofs.delete(partial(archive));
    },

    /** Moves over what older releases have of some files. */
    async carryForward(
      files: readonly ReleaseFile[],
      folders: readonly string[],
      reuse: ReadonlyMap<string, string>,
      signal: AbortSignal,
    ): Promise<void> {
      // Files with the same path, such as a model that several voices share, are handled once.
      for (const file of new Map(files.map((each) => [each.path, each])).values()) {
        signal.throwIfAborted();
        if (await verify(path(file), file)) continue;
        const older = reuse.get(file.path) ?? (await cachedRoot(file, folders));
        if (older === null) continue;
        await ownedParents(file, true);
        const from = path(file, older);
        // What reuse names is only a hint, so it is verified here, which also leaves the proof
        // that the move asks for. A file that fails is skipped without an error.
        if (await verify(from, file, older)) await moveVerified(from, file, signal);
      }
    },

    /** Has every file hashed anew; a check that runs counts for nothing. */
    invalidateProofs(): void {
      // A running check compares this number when it ends and then answers false, even for a right
      // file. With the map cleared, a new call starts its own check and does not join the old one.
      generation += 1;
      proofs.clear();
      hashing.clear();
    },
  };
}

function programIn(
  packed: Buffer,
  archive: ReleaseFile,
  executable: ReleaseFile,
  format: ArchiveFormat,
): Buffer {
  try {
    if (!isDigest(packed, archive.sha256)) throw new Error("Voice archive checksum mismatch");
    const program = extractVoiceExecutable(packed, format, executable.path, executable.size);
    if (program.length !== executable.size || !isDigest(program, executable.sha256))
      throw new Error("Voice executable checksum mismatch");
    return program;
  } catch (error) {
    // A wrong checksum and an archive that cannot be unpacked look the same to the caller; the
    // cause is kept.
    throw new VoiceDownloadError("verification", error);
  }
}
