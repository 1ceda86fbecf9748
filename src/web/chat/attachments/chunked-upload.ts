import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import {
  ATTACHMENT_CHUNK_BYTES,
  ATTACHMENT_MANIFEST_START,
  ATTACHMENT_UPLOAD_MAX_BYTES,
  type AttachmentRef,
} from "@mivo/shared/runtime/protocol/attachments";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { attachmentTools } from "@mivo/shared/runtime/protocol/tools/attachments";
import { hexOf } from "@mivo/shared/values/sha256";
import { z } from "zod";
import { currentRuntime, onRuntimeChange } from "../../stores/current-runtime";
import { base64Of, readFileAsDataUrl } from "./read-file";
import type { AttachmentTransport, Transfer, TransferControl } from "./transport";

const { attachment_upload: steps, attachment_read, attachment_selection } = attachmentTools;

const ToolNamesSchema = z.object({ tools: z.array(z.object({ name: z.string() })) });
const NEEDED_TOOLS = ["attachment_upload", "attachment_read", "attachment_selection"];
const supporting = new WeakMap<RuntimeCaller, Promise<boolean>>();

/** Whether the Runtime takes files piece by piece. */
export function supportsAttachmentUpload(runtime: RuntimeCaller): Promise<boolean> {
  const known = supporting.get(runtime) ?? offersUpload(runtime);
  supporting.set(runtime, known);
  return known;
}

async function offersUpload(runtime: RuntimeCaller): Promise<boolean> {
  const list = ToolNamesSchema.safeParse(await runtime.connection.listTools?.().catch(() => null));
  if (!list.success) {
    supporting.delete(runtime);
    // An upload waits for a lost connection to come back.
    return true;
  }
  const names = new Set(list.data.tools.map(({ name }) => name));
  return NEEDED_TOOLS.every((name) => names.has(name));
}

const ENTRY_BYTES = 40;
const LONGEST_NAME = 255;
const RETRY_MS = 1000;

/** Sends files in pieces, of which it holds one at a time, and goes on after a lost connection. */
export function createAttachmentUploader(draft_id: string): AttachmentTransport {
  return {
    limit: ATTACHMENT_UPLOAD_MAX_BYTES,
    anyType: true,
    async transfer(file, media_type, control) {
      const begin = {
        draft_id,
        media_type,
        bytes: file.size,
        operation_id: control.id,
        name: [...file.name].slice(0, LONGEST_NAME).join(""),
      };
      control.stage("uploading", 0);
      const begun = await untilAnswered(control, 0, (runtime) => runtime.call(steps.begin, begin));
      if (!begun.ok) return { ok: false, refusal: begun.error };
      const place = { draft_id, upload_id: begun.data.id };
      let isKept = false;
      try {
        const transfer = await sendPieces(file, place, control);
        isKept = transfer.ok;
        return transfer;
      } finally {
        const runtime = currentRuntime();
        if (!isKept && runtime) void runtime.call(steps.cancel, place);
      }
    },
  };
}

/** The file that a page was bringing which has ended since; null where not all of it had arrived. */
export async function takeArrived(draft_id: string, id: string): Promise<AttachmentRef | null> {
  const kept = await currentRuntime()?.call(steps.finish, { draft_id, operation_id: id });
  if (!kept?.ok || !kept.data.result) return null;
  const control = { id, stage() {}, signal: new AbortController().signal };
  const place = { draft_id, upload_id: kept.data.id };
  const taken = await select(place, kept.data.result.attachment_id, control);
  return taken.ok ? taken.attachment : null;
}

type Place = { readonly draft_id: string; readonly upload_id: string };

async function sendPieces(file: File, place: Place, control: TransferControl): Promise<Transfer> {
  const manifest = createManifest(file.size);
  for (let offset = 0, index = 0; offset < file.size; offset += ATTACHMENT_CHUNK_BYTES, index += 1) {
    const piece = file.slice(offset, offset + ATTACHMENT_CHUNK_BYTES);
    const length = piece.size;
    const digest = await sha256(await piece.arrayBuffer());
    const data_base64 = base64Of(await readFileAsDataUrl(piece));
    manifest.add(index, length, digest);
    const chunk = { ...place, offset, index, length, sha256: hexOf(digest), data_base64 };
    const sent = await untilAnswered(control, offset, (runtime) => runtime.call(steps.chunk, chunk));
    if (!sent.ok) return { ok: false, refusal: sent.error };
    if (sent.data.state === "expired") return { ok: false, refusal: "expired" };
    if (sent.data.offset < offset + length)
      throw new Error("The Runtime did not acknowledge the upload chunk");
    control.stage("uploading", sent.data.offset);
  }
  control.stage("processing", file.size);
  const complete = { ...place, manifest_sha256: hexOf(await sha256(manifest.bytes)) };
  const kept = await untilAnswered(control, file.size, (runtime) => runtime.call(steps.complete, complete));
  if (!kept.ok) return { ok: false, refusal: kept.error };
  if (kept.data.state === "expired") return { ok: false, refusal: "expired" };
  if (!kept.data.result) throw new Error("The Runtime did not finish the upload");
  return select(place, kept.data.result.attachment_id, control);
}

/** Makes the upload one of the draft's. */
async function select(place: Place, attachment_id: string, control: TransferControl): Promise<Transfer> {
  const { draft_id, upload_id } = place;
  const about = await untilAnswered(control, undefined, (runtime) =>
    runtime.call(attachment_read.metadata, place),
  );
  if (!about.ok) return { ok: false, refusal: about.error };
  const selection = { attachment_id, upload_id };
  const selected = await untilAnswered(control, undefined, (runtime) =>
    runtime.call(attachment_selection.select, { draft_id, selection }),
  );
  if (!selected.ok) return { ok: false, refusal: selected.error };
  const { id, kind, media_type } = about.data.metadata.attachment;
  return { ok: true, attachment: { id, kind, media_type } };
}

const isConnectionLoss = ({ code }: RuntimeErrorData): boolean =>
  code === "runtime_unreachable" || code === "delivery_uncertain";

/** Each step may be taken twice, so after a lost connection it simply is. */
async function untilAnswered<Data>(
  { stage, signal }: TransferControl,
  sent: number | undefined,
  step: (runtime: RuntimeCaller) => Promise<RuntimeCallResult<Data>>,
): Promise<RuntimeCallResult<Data>> {
  for (;;) {
    signal.throwIfAborted();
    const runtime = currentRuntime();
    const result = runtime && (await step(runtime));
    signal.throwIfAborted();
    if (result && (result.ok || !isConnectionLoss(result.error))) return result;
    stage("reconnecting", sent);
    await nextConnection(signal);
  }
}

/** Waits for another connection, or for a moment where the old one may do again. */
function nextConnection(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      stop();
      signal.removeEventListener("abort", end);
      resolve();
    };
    const timer = setTimeout(end, RETRY_MS);
    const stop = onRuntimeChange(end);
    signal.addEventListener("abort", end);
  });
}

const sha256 = async (data: BufferSource) => new Uint8Array(await crypto.subtle.digest("SHA-256", data));

/** Lists the pieces of a file, so that the Runtime can tell that it has them all. */
function createManifest(size: number) {
  const start = new TextEncoder().encode(ATTACHMENT_MANIFEST_START);
  const head = start.length + 8;
  const bytes = new Uint8Array(head + ENTRY_BYTES * Math.ceil(size / ATTACHMENT_CHUNK_BYTES));
  const view = new DataView(bytes.buffer);
  bytes.set(start);
  view.setBigUint64(start.length, BigInt(size));
  return {
    bytes,
    add(index: number, length: number, digest: Uint8Array): void {
      const offset = head + ENTRY_BYTES * index;
      view.setUint32(offset, index);
      view.setUint32(offset + 4, length);
      bytes.set(digest, offset + 8);
    },
  };
}
