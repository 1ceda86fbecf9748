import { createHash, randomUUID } from "node:crypto";
import { createReadStream } from "node:fs";
import { lstat, mkdir, readdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import type { DictationStatus } from "@mivo/shared/dictation/contract";
import { joinStops } from "@mivo/shared/stores/join-stops";
import type { DownloadFailure } from "@mivo/shared/values/download-failure";
import { buildSettings, type PinnedFile } from "../app/build-settings";
import type { PinnedFetch } from "../files/pinned-download";
import {
  availableBytes,
  DownloadError,
  downloadFailureOf,
  partialSize,
  resumeDownload,
} from "../files/resumed-download";
import { isMissingFileError } from "../process/errors";

interface PinnedModel extends PinnedFile {
  readonly filename: string;
}

export const TRANSCRIPTION_MODEL: PinnedModel = {
  filename: "nemotron-3.5-asr-streaming-0.6b-Q8_0.gguf",
  ...buildSettings.speech.transcription,
};

export const VAD_MODEL: PinnedModel = {
  filename: "silero-vad-v6.2-F32.gguf",
  ...buildSettings.speech.voiceActivity,
};

export class DictationDownloadError extends DownloadError {
  override readonly name = "DictationDownloadError";

  constructor(kind: DownloadFailure, cause?: unknown) {
    super("Dictation", kind, cause);
  }
}

interface ModelStoreOptions {
  readonly directory: string;
  readonly model?: PinnedModel;
  readonly fetch: PinnedFetch;
  readonly report: (error: unknown) => void;
  readonly freeBytes?: () => Promise<number>;
}

/** What the page sees of a model, or of several as one. */
export interface ModelStatusStore {
  snapshot(): DictationStatus;
  subscribe(listener: () => void): () => void;
  /** A download that fails is told by the status. */
  download(): Promise<void>;
  /** Stops a download; an installed model stays. */
  cancel(): Promise<void>;
  remove(): Promise<void>;
}

export interface DictationModelStore extends ModelStatusStore {
  /** The model's path once its digest has been checked; null while there is none to use. */
  installedPath(): Promise<string | null>;
}

const ifThere = <Result>(found: Promise<Result>): Promise<Result | null> =>
  found.catch((error) => {
    if (isMissingFileError(error)) return null;
    throw error;
  });

async function digest(path: string, signal?: AbortSignal): Promise<string> {
  const hash = createHash("sha256");
  for await (const chunk of createReadStream(path, { signal })) hash.update(chunk);
  return hash.digest("hex");
}

/** Keeps one speech model on this computer: downloaded in one piece or several, checked, then moved into its place. */
export async function createDictationModelStore(options: ModelStoreOptions): Promise<DictationModelStore> {
  const { directory, model = TRANSCRIPTION_MODEL, fetch, report } = options;
  const { freeBytes = () => availableBytes(directory) } = options;
  const { size } = model;
  const modelPath = join(directory, model.filename);
  const listeners = new Set<() => void>();

  let status: DictationStatus = { phase: "none", size, downloaded: 0 };
  let partialPath: string | null = null;
  let running: { readonly done: Promise<void>; readonly abort: AbortController } | null = null;
  let ending: Promise<void> | null = null;
  /** Raised by every cancel and remove, so that what they overtook does nothing more. */
  let generation = 0;
  /** The identity of the file whose digest was found right. */
  let proof: string | null = null;
  let checking: Promise<string | null> | null = null;

  function show(
    phase: DictationStatus["phase"],
    downloaded = status.downloaded,
    error?: DownloadFailure,
  ): void {
    status = { phase, size, downloaded, ...(error && { error }) };
    for (const listener of listeners) listener();
  }

  function fail(error: unknown): void {
    const kind = downloadFailureOf(error);
    if (kind !== "space") report(new Error(`Dictation model: ${kind}`, { cause: error }));
    show("failed", status.downloaded, kind);
  }

  async function openStore(): Promise<void> {
    const folder = await ifThere(lstat(directory));
    if (!folder) return;
    if (!folder.isDirectory()) throw new Error("Invalid dictation directory");
    for (const name of await readdir(directory))
      if (name.endsWith(".part")) await rm(join(directory, name), { recursive: true });
    const file = await ifThere(lstat(modelPath));
    if (!file) return;
    if (!file.isFile()) throw new Error("Dictation file is not a regular file");
    if (file.size === size) status = { phase: "ready", size, downloaded: size };
    else await rm(modelPath);
  }

  async function transfer(signal: AbortSignal): Promise<void> {
    await mkdir(directory, { recursive: true, mode: 0o700 });
    if (!(await lstat(directory)).isDirectory()) throw new DictationDownloadError("storage");
    partialPath ??= `${modelPath}.${randomUUID()}.part`;
    const path = partialPath;
    const missing = size - (await partialSize(path, DictationDownloadError));
    if (missing > 0 && (await freeBytes()) < missing) throw new DictationDownloadError("space");
    await resumeDownload({
      fetch,
      file: model,
      partial: path,
      signal,
      Failed: DictationDownloadError,
      onProgress: (bytes) => show("downloading", bytes),
    });
    show("verifying", size);
    if ((await digest(path, signal)) !== model.sha256) throw new DictationDownloadError("verification");
    signal.throwIfAborted();
    await rename(path, modelPath);
    partialPath = null;
    show("ready", size);
  }

  async function runDownload(signal: AbortSignal): Promise<void> {
    show("downloading");
    try {
      await transfer(signal);
    } catch (error) {
      // Whoever cancelled also cleans up.
      if (signal.aborted) return;
      if (downloadFailureOf(error) === "verification" && partialPath) {
        await rm(partialPath, { force: true }).catch(report);
        partialPath = null;
      }
      fail(error);
    }
  }

  async function download(): Promise<void> {
    while (ending) {
      const before = generation;
      await ending.catch(() => {});
      if (generation !== before) return;
    }
    if (running) return running.done;
    if (status.phase === "ready") return;
    proof = null;
    const abort = new AbortController();
    const done = runDownload(abort.signal).finally(() => {
      running = null;
    });
    running = { done, abort };
    return done;
  }

  /** Stops whatever runs, in the order in which it was asked for. */
  function end(removes: boolean): Promise<void> {
    generation += 1;
    proof = null;
    const previous = ending;
    const own = (async () => {
      await previous?.catch(() => {});
      running?.abort.abort();
      await running?.done;
      if (partialPath) await rm(partialPath, { force: true });
      partialPath = null;
      if (removes) await rm(modelPath, { force: true });
      if (removes || status.phase !== "ready") show("none", 0);
    })();
    ending = own;
    const forget = () => {
      if (ending === own) ending = null;
    };
    own.then(forget, forget);
    return own;
  }

  /** Changes whenever the file is another one or was written to. */
  async function identity(): Promise<string> {
    const file = await ifThere(lstat(modelPath, { bigint: true }));
    if (!file?.isFile() || file.size !== BigInt(size)) throw new DictationDownloadError("verification");
    return [file.dev, file.ino, file.size, file.mtimeNs, file.ctimeNs].join(":");
  }

  async function checkInstalled(): Promise<string | null> {
    const started = generation;
    const isCurrent = () => generation === started && status.phase === "ready";
    try {
      const found = await identity();
      if (found !== proof) {
        const isRight = (await digest(modelPath)) === model.sha256;
        if (!isRight || (await identity()) !== found) throw new DictationDownloadError("verification");
      }
      if (!isCurrent()) return null;
      proof = found;
      return modelPath;
    } catch (error) {
      if (!isCurrent()) return null;
      proof = null;
      fail(error);
      return null;
    }
  }

  await openStore().catch(fail);

  return {
    snapshot: () => status,
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    download,
    cancel: () => end(false),
    remove: () => end(true),
    async installedPath() {
      if (ending || status.phase !== "ready") return null;
      checking ??= checkInstalled().finally(() => {
        checking = null;
      });
      return checking;
    },
  };
}

/** The two models as the one that the person knows, and their downloads as one until the last has ended. */
export function combineDictationStores(
  transcription: ModelStatusStore,
  vad: ModelStatusStore,
): ModelStatusStore {
  let generation = 0;
  /** The generation whose download runs. */
  let downloading: number | null = null;
  const both = async (end: (store: ModelStatusStore) => Promise<void>) => {
    generation += 1;
    await Promise.all([end(transcription), end(vad)]);
  };
  return {
    snapshot() {
      const [first, second] = [transcription.snapshot(), vad.snapshot()];
      const { phase, error } = first.phase === "ready" ? second : first;
      const size = first.size + second.size;
      const downloaded = first.downloaded + second.downloaded;
      const isBetween = phase === "none" || (phase === "verifying" && downloaded < size);
      const goesOn = downloading === generation && isBetween;
      return { phase: goesOn ? "downloading" : phase, size, downloaded, ...(error && { error }) };
    },
    subscribe(listener) {
      return joinStops([transcription.subscribe(listener), vad.subscribe(listener)]);
    },
    async download() {
      const started = generation;
      downloading = started;
      await transcription.download();
      if (generation === started && transcription.snapshot().phase === "ready") await vad.download();
      if (downloading === started) downloading = null;
    },
    cancel: () => both((store) => store.cancel()),
    remove: () => both((store) => store.remove()),
  };
}
