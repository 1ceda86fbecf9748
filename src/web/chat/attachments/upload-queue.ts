import type { Attachment } from "@mivo/shared/records/attachment";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { createExternalStore, type ExternalStore } from "@mivo/shared/stores/external-store";
import { attachmentMediaType, isPicture } from "./media-type";
import { isUnreadableFile } from "./read-file";
import type { AttachmentTransport, TransferStage } from "./transport";

/** Why a file cannot go with the message as it is. */
export type UploadRefusal =
  | "failed"
  | "diskFull"
  | "lost"
  | "empty"
  | "gone"
  | "expired"
  | "wrongType"
  | "typeMismatch"
  | "heic"
  | "tooLarge"
  | "tooMany";

export type UploadState = "waiting" | TransferStage | { readonly refused: UploadRefusal };

/** A file on its way into a draft. */
export interface Upload {
  readonly id: string;
  readonly file: File;
  readonly state: UploadState;
  /** The bytes that the Runtime has confirmed. */
  readonly sent?: number | undefined;
  /** A small picture of it, as a data URL. */
  readonly preview?: string | undefined;
  /** What the file may be at most, where it is too large. */
  readonly limit?: number | undefined;
}

/** The draft that the files are for, and what it takes to bring them there. */
interface QueuePorts {
  readonly attached: () => readonly Attachment[];
  readonly attach: (id: string, item: Attachment, preview: string | null) => void;
  readonly transport: () => Promise<AttachmentTransport>;
  /** Where a file or folder lies on this computer; null where that cannot be told or is of no use. */
  readonly localItem: (file: File) => Promise<Attachment | null>;
  readonly thumbnail: (file: File) => Promise<string | null>;
}

export interface UploadQueue {
  readonly uploads: Pick<ExternalStore<readonly Upload[]>, "getSnapshot" | "subscribe">;
  readonly add: (files: readonly Pick<Upload, "id" | "file">[]) => void;
  readonly remove: (id: string) => void;
  /** Lets those try again for which there was no room. */
  readonly roomMade: () => void;
  readonly clear: () => void;
}

const MAX_PICTURES = 10;
const MAX_TRANSFERS = 2;

export const refusalOf = ({ state }: Upload): UploadRefusal | null =>
  typeof state === "string" ? null : state.refused;

/** The files on their way into one draft, two of them at a time. */
export function createUploadQueue(ports: QueuePorts): UploadQueue {
  const store = createExternalStore<readonly Upload[]>([]);
  const running = new Map<string, AbortController>();

  const change = (id: string, fields: Partial<Upload>) =>
    store.set(store.getSnapshot().map((upload) => (upload.id === id ? { ...upload, ...fields } : upload)));
  const refuse = (id: string, refused: UploadRefusal, limit?: number) =>
    change(id, { state: { refused }, sent: undefined, limit });

  function isOneTooMany({ id, file }: Upload): boolean {
    if (!isPicture(file)) return false;
    const attached = ports.attached().filter(({ uploaded }) => uploaded?.kind === "image").length;
    const uploads = store.getSnapshot();
    const place = uploads.findIndex((other) => other.id === id);
    const before = uploads
      .slice(0, place)
      .filter((other) => isPicture(other.file) && refusalOf(other) !== "tooMany").length;
    return attached + before >= MAX_PICTURES;
  }

  function pump(): void {
    for (const upload of store.getSnapshot()) {
      if (running.size >= MAX_TRANSFERS) return;
      if (upload.state !== "waiting" || running.has(upload.id)) continue;
      if (isOneTooMany(upload)) refuse(upload.id, "tooMany");
      else void run(upload);
    }
  }

  async function run({ id, file }: Upload): Promise<void> {
    const abort = new AbortController();
    const { signal } = abort;
    running.set(id, abort);
    change(id, { state: "preparing" });
    const transport = await ports.transport();
    try {
      const refused = await bring(id, file, transport, signal);
      if (refused !== null) refuse(id, refused, transport.limit);
    } catch (error) {
      const isGone = isUnreadableFile(error);
      if (!signal.aborted) refuse(id, isGone ? "gone" : "failed");
      if (!signal.aborted && !isGone) reportHandledError(error, { site: "composer.upload" });
    } finally {
      running.delete(id);
      pump();
    }
  }

  /** Attaches the file; or else says why it cannot be. */
  async function bring(
    id: string,
    file: File,
    transport: AttachmentTransport,
    signal: AbortSignal,
  ): Promise<UploadRefusal | null> {
    const { limit, anyType } = transport;
    const mediaType = attachmentMediaType(file) ?? (anyType ? file.type || "application/octet-stream" : null);
    const isTooLarge = file.size > limit && (anyType || !isPicture(file));
    // A folder has no type either.
    if (isTooLarge || mediaType === null || file.type === "") {
      const item = await ports.localItem(file);
      signal.throwIfAborted();
      if (item && (item.kind === "folder" || isTooLarge || mediaType === null)) {
        finish(id, item, null);
        return null;
      }
    }
    if (mediaType === null) return "wrongType";
    if (isTooLarge) return "tooLarge";
    if (file.size === 0) {
      // One that is gone has no size either, but cannot be read.
      await file.arrayBuffer();
      return "empty";
    }

    const preview = isPicture(file) ? ports.thumbnail(file) : Promise.resolve(null);
    void preview.then((url) => url !== null && change(id, { preview: url }));
    const stage = (state: TransferStage, sent?: number) => {
      if (!signal.aborted) change(id, { state, sent });
    };
    const result = await transport.transfer(file, mediaType, { id, stage, signal });
    const url = await preview;
    signal.throwIfAborted();
    if (!result.ok) return transferRefusal(file, result.refusal);
    const { id: attachment_id, kind, media_type } = result.attachment;
    finish(id, { kind: "file", target: file.name, uploaded: { kind, attachment_id, media_type } }, url);
    return null;
  }

  function finish(id: string, item: Attachment, preview: string | null): void {
    ports.attach(id, item, preview);
    store.set(store.getSnapshot().filter((upload) => upload.id !== id));
  }

  function drop(id: string): void {
    running.get(id)?.abort();
    store.set(store.getSnapshot().filter((upload) => upload.id !== id));
  }

  function add(files: readonly Pick<Upload, "id" | "file">[]): void {
    store.set([...store.getSnapshot(), ...files.map((file): Upload => ({ ...file, state: "waiting" }))]);
    pump();
  }

  function roomMade(): void {
    for (const upload of store.getSnapshot())
      if (refusalOf(upload) === "tooMany" && !isOneTooMany(upload)) change(upload.id, { state: "waiting" });
    pump();
  }

  return {
    uploads: store,
    add,
    roomMade,
    remove(id) {
      drop(id);
      roomMade();
    },
    clear() {
      for (const { id } of store.getSnapshot()) drop(id);
    },
  };
}

function transferRefusal(file: File, refusal: RuntimeErrorData | "expired"): UploadRefusal {
  if (refusal === "expired") return "expired";
  const { code, details } = refusal;
  if (code === "value_too_large") return "tooLarge";
  if (code === "out_of_resources" && details?.resource === "disk") return "diskFull";
  if (code !== "invalid_params") return "failed";
  if (details?.reason === "attachment_type_mismatch") return "typeMismatch";
  const isUnsupported = details?.reason === "attachment_format_unsupported";
  return isUnsupported && attachmentMediaType(file) === "image/heic" ? "heic" : "failed";
}
