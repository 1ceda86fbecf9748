import { ATTACHMENT_PREVIEW_MAX_BYTES } from "@mivo/shared/runtime/protocol/attachments";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { createSignal } from "@mivo/shared/stores/signal";

const MAX_ENTRIES = 32;
const MAX_TOTAL_BYTES = 8_388_608;
const MAX_READS = 32;

/** A preview read back from the Runtime; `data` is its data URL. */
export type PreviewRead =
  { readonly ok: true; readonly data: string } | { readonly ok: false; readonly error: RuntimeErrorData };

type PreviewStatus = "ready" | "pending" | "failed" | "unknown";

/** Small previews of attached images, by attachment id, as data URLs. */
interface AttachmentPreviewCache {
  get(id: string): string | undefined;
  /** Keeps a preview for a draft; false when it is empty or too large. */
  set(id: string, url: string): boolean;
  /** Moves a preview to the id that its attachment got. */
  transfer(from: string, to: string): void;
  release(id: string): void;
  /** Said when the attachment leaves its draft. */
  releaseDraft(id: string): void;
  /** Said when the draft's message was sent: keeps the preview until a view of the transcript takes it. */
  handoff(id: string): void;
  /** Keeps the entry while a view shows it; returns its release. */
  retain(id: string, byDraftView: boolean): () => void;
  /** Reads a preview, once for all who ask meanwhile; null when it was given up or is of no use. */
  request(id: string, read: (signal: AbortSignal) => Promise<PreviewRead>): Promise<PreviewRead | null>;
  /** Drops the preview: it turned out to be no image that can be shown. */
  reject(id: string): void;
  clear(): void;
  /** The number of clears so far; what was started under an older epoch is to be dropped. */
  epoch(): number;
  /** Says that a preview is being made; `finish` then brings it, or null when that failed. */
  expect(id: string): void;
  finish(id: string, url: string | null): void;
  fail(id: string): void;
  status(id: string): PreviewStatus;
  subscribe(listener: () => void): () => void;
  /** The number of previews held. */
  size(): number;
}

interface Entry {
  url?: string | undefined;
  /** Why there is no preview. */
  mark?: "pending" | "failed" | undefined;
  draft: boolean;
  handoff: boolean;
  /** The views that show the preview, and how many of them stand in a transcript. */
  consumers: number;
  transcripts: number;
  request?: { readonly abort: AbortController; readonly result: Promise<PreviewRead | null> } | undefined;
}

export function createAttachmentPreviewCache(): AttachmentPreviewCache {
  /** The least recently used entry stands first. */
  const entries = new Map<string, Entry>();
  const changed = createSignal();
  let totalBytes = 0;
  let reads = 0;
  /** The reads for which there is no room yet. */
  const waiting: (() => void)[] = [];
  let epoch = 0;

  function ensure(id: string): Entry {
    const entry = entries.get(id) ?? { draft: false, handoff: false, consumers: 0, transcripts: 0 };
    entries.delete(id);
    entries.set(id, entry);
    trim();
    return entry;
  }

  /** Makes room, but not at the cost of what a view shows, nor of what was just asked for. */
  function trim(): void {
    const newest = [...entries.keys()].at(-1);
    for (const [id, { consumers }] of entries) {
      if (entries.size <= MAX_ENTRIES && totalBytes <= MAX_TOTAL_BYTES) return;
      if (consumers === 0 && id !== newest) remove(id);
    }
  }

  function remove(id: string): void {
    const entry = entries.get(id);
    if (entry === undefined) return;
    dropUrl(entry);
    entry.request?.abort.abort();
    entries.delete(id);
  }

  function removeUnlessKept(id: string, { consumers, draft, handoff }: Entry): void {
    if (consumers === 0 && !draft && !handoff) remove(id);
  }

  function store(entry: Entry, url: string): void {
    dropUrl(entry);
    entry.url = url;
    entry.mark = undefined;
    totalBytes += dataUrlByteLength(url);
    trim();
    changed.emit();
  }

  function dropUrl(entry: Entry): void {
    if (entry.url !== undefined) totalBytes -= dataUrlByteLength(entry.url);
    entry.url = undefined;
  }

  function mark(id: string, reason: "pending" | "failed"): void {
    const entry = ensure(id);
    if (entry.url !== undefined) return;
    entry.draft = true;
    entry.mark = reason;
    changed.emit();
  }

  async function readInto(
    entry: Entry,
    read: (signal: AbortSignal) => Promise<PreviewRead>,
    signal: AbortSignal,
  ): Promise<PreviewRead | null> {
    if (reads >= MAX_READS) await new Promise<void>((resolve) => waiting.push(resolve));
    reads += 1;
    try {
      if (signal.aborted) return null;
      const result = await read(signal);
      if (signal.aborted) return null;
      if (!result.ok) return result;
      if (!isPreviewSize(result.data)) return null;
      if (entry.url === undefined) store(entry, result.data);
      return result;
    } finally {
      reads -= 1;
      entry.request = undefined;
      waiting.shift()?.();
    }
  }

  return {
    get(id) {
      const entry = entries.get(id);
      return entry?.url === undefined ? undefined : ensure(id).url;
    },
    set(id, url) {
      if (!isPreviewSize(url)) return false;
      const entry = ensure(id);
      entry.draft = true;
      store(entry, url);
      return true;
    },
    transfer(from, to) {
      const url = entries.get(from)?.url;
      if (url === undefined) return;
      remove(from);
      const entry = ensure(to);
      entry.draft = true;
      store(entry, url);
    },
    release(id) {
      remove(id);
      changed.emit();
    },
    releaseDraft(id) {
      const entry = entries.get(id);
      if (entry !== undefined) {
        entry.draft = false;
        removeUnlessKept(id, entry);
      }
      changed.emit();
    },
    handoff(id) {
      const entry = entries.get(id);
      if (entry !== undefined) entry.handoff = entry.transcripts === 0;
    },
    retain(id, byDraftView) {
      const entry = ensure(id);
      const transcripts = byDraftView ? 0 : 1;
      entry.consumers += 1;
      entry.transcripts += transcripts;
      if (byDraftView) entry.draft = true;
      else entry.handoff = false;
      let released = false;
      return () => {
        if (released || entries.get(id) !== entry) return;
        released = true;
        entry.consumers -= 1;
        entry.transcripts -= transcripts;
        removeUnlessKept(id, entry);
      };
    },
    request(id, read) {
      const entry = ensure(id);
      if (entry.request !== undefined) return entry.request.result;
      const abort = new AbortController();
      // An async function of its own, so that a read that throws at once fails the result like any other.
      const result = readInto(entry, async (signal) => read(signal), abort.signal);
      entry.request = { abort, result };
      return result;
    },
    reject(id) {
      const entry = ensure(id);
      dropUrl(entry);
      entry.mark = "failed";
      changed.emit();
    },
    clear() {
      for (const id of [...entries.keys()]) remove(id);
      epoch += 1;
      changed.emit();
    },
    epoch: () => epoch,
    expect: (id) => mark(id, "pending"),
    finish(id, url) {
      const entry = entries.get(id);
      if (entry?.mark !== "pending") return;
      if (url !== null) return store(entry, url);
      entry.mark = "failed";
      changed.emit();
    },
    fail: (id) => mark(id, "failed"),
    status(id) {
      const entry = entries.get(id);
      return entry?.url === undefined ? (entry?.mark ?? "unknown") : "ready";
    },
    subscribe: changed.subscribe,
    size: () => [...entries.values()].filter((entry) => entry.url !== undefined).length,
  };
}

/** The previews of the page. */
export const attachmentPreviews = createAttachmentPreviewCache();

/** The decoded size of a base64 data URL. */
export function dataUrlByteLength(url: string): number {
  const characters = url.length - (url.indexOf(",") + 1);
  const padding = url.endsWith("==") ? 2 : url.endsWith("=") ? 1 : 0;
  return Math.floor((characters * 3) / 4) - padding;
}

function isPreviewSize(url: string): boolean {
  const bytes = dataUrlByteLength(url);
  return bytes > 0 && bytes <= ATTACHMENT_PREVIEW_MAX_BYTES;
}
