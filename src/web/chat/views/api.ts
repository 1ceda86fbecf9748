import type { ViewRootDiagnostic } from "@mivo/shared/report/breadcrumbs";
import { reportHandledError } from "@mivo/shared/report/handled";
import { isOfflineError } from "@mivo/shared/runtime/calling/call-failure";
import {
  type EditPublishReply,
  EditPublishReplySchema,
  type EditRefusal,
  type EditSnapshot,
  EditSnapshotReplySchema,
  MAX_EDIT_BASE64,
  ViewClosedSchema,
  type ViewMount,
  ViewMountSchema,
  ViewsErrorSchema,
  type ViewsRequest,
  ViewsRequestSchema,
  ViewsStatusSchema,
} from "@mivo/shared/runtime/views";
import type { z } from "zod";
import { showErrorToast } from "../../ui/toasts";
import { decodeUtf8Base64, encodeUtf8Base64 } from "./base64";
import type { ViewReference } from "./reference";
import { recordViewActivity, resolveViewRoots } from "./root";

export type ViewCallFailure = "missing" | "revoked" | "too_large" | "error" | "offline" | "unsupported";

type ViewCallResult<T> =
  | { readonly ok: true; readonly value: T }
  | { readonly ok: false; readonly reason: ViewCallFailure; readonly retryAfterMs?: number };

/** A view that the Runtime serves until the lease ends. */
export interface ViewLease {
  readonly mount: ViewMount;
  readonly revision: string;
  /** Where it is served. */
  readonly origin: string;
}

export interface ViewMountStatus {
  readonly mountId: string;
  /** Empty where the file is unavailable. */
  readonly revision: string;
  readonly failure: ViewCallFailure | null;
}

/** A version of a text as a person edits it. */
export interface DecodedSnapshot {
  readonly text: string;
  readonly version: string;
  readonly bytes: number;
  readonly lineEnding: EditSnapshot["line_ending"];
  readonly bom: boolean;
}

export type EditSnapshotOutcome =
  | { readonly state: "ready"; readonly snapshot: DecodedSnapshot }
  | { readonly state: "unavailable"; readonly reason: EditRefusal };

export type EditPublishOutcome =
  | { readonly state: "saved"; readonly written: boolean; readonly snapshot: DecodedSnapshot }
  | Exclude<EditPublishReply, { state: "saved" }>;

export interface ViewEditApi {
  snapshot(mountId: string, signal: AbortSignal): Promise<ViewCallResult<EditSnapshotOutcome>>;
  publish(
    mountId: string,
    version: string,
    text: string,
    signal: AbortSignal,
  ): Promise<ViewCallResult<EditPublishOutcome>>;
}

export interface ViewsApi {
  open(reference: ViewReference, signal: AbortSignal): Promise<ViewCallResult<ViewLease>>;
  /** The same view under a new address; it keeps the mount's id. */
  reload(mountId: string, signal: AbortSignal): Promise<ViewCallResult<ViewLease>>;
  status(
    mountIds: readonly string[],
    signal: AbortSignal,
  ): Promise<ViewCallResult<readonly ViewMountStatus[]>>;
  close(mountId: string): Promise<void>;
  readonly edit?: ViewEditApi;
}

export type SendViewsRequest = (body: ViewsRequest, signal?: AbortSignal) => Promise<Response>;

const SITE = "chat.views.control";
const MAX_RETRY_SECONDS = 60;
const OFFLINE_STATUSES = [401, 402, 502, 503, 504];

const failed = (reason: ViewCallFailure) => ({ ok: false, reason }) as const;

/** Asks the Runtime for views. */
export function createViewsApi(
  send: SendViewsRequest,
  findRoots: typeof resolveViewRoots = resolveViewRoots,
  { edit = false }: { readonly edit?: boolean } = {},
): ViewsApi {
  /** In which folder each view lies, for the trail of its failures. */
  const diagnostics = new Map<string, ViewRootDiagnostic>();

  async function call<Reply extends z.ZodType>(
    request: ViewsRequest,
    reply: Reply,
    signal?: AbortSignal,
    diagnostic?: ViewRootDiagnostic,
  ): Promise<ViewCallResult<z.output<Reply>>> {
    const response = await send(ViewsRequestSchema.parse(request), signal);
    if (!response.ok) return refusalOf(request.action, response, diagnostic);
    const answer = reply.safeParse(await response.json());
    if (answer.success) return { ok: true, value: answer.data };
    return unreadable(answer.error, reply);
  }

  async function mounted(
    request: Extract<ViewsRequest, { action: "open" | "reload" }>,
    signal: AbortSignal,
    diagnostic?: ViewRootDiagnostic,
  ): Promise<ViewCallResult<ViewLease>> {
    const opened = await call(request, ViewMountSchema, signal, diagnostic);
    if (!opened.ok) return opened;
    const mount = opened.value;
    let result: ViewCallResult<ViewLease> | undefined;
    try {
      const status = await call(
        { action: "status", mount_ids: [mount.mount_id] },
        ViewsStatusSchema,
        signal,
        diagnostic,
      );
      result = status.ok ? leaseOf(mount, status.value.mounts[0], diagnostic) : status;
      return result;
    } finally {
      if (!result?.ok && request.action === "open") await close(mount.mount_id);
    }
  }

  async function close(mountId: string): Promise<void> {
    diagnostics.delete(mountId);
    await call({ action: "close", mount_id: mountId }, ViewClosedSchema);
  }

  return {
    async open(reference, signal) {
      for (const { path, diagnostic } of await findRoots(reference)) {
        signal.throwIfAborted();
        const request = { action: "open", root: path, entry: reference.entry } as const;
        const lease = await mounted(request, signal, diagnostic);
        if (lease.ok) diagnostics.set(lease.value.mount.mount_id, diagnostic);
        if (lease.ok || lease.reason !== "missing") return lease;
      }
      return failed("missing");
    },
    reload: (mount_id, signal) => mounted({ action: "reload", mount_id }, signal, diagnostics.get(mount_id)),
    async status(mountIds, signal) {
      const status = await call({ action: "status", mount_ids: [...mountIds] }, ViewsStatusSchema, signal);
      if (!status.ok) return status;
      const value = status.value.mounts.map((mount) => ({
        mountId: mount.mount_id,
        revision: mount.state === "available" ? mount.revision : "",
        failure:
          mount.state === "available"
            ? null
            : viewFailureReason(mount.error, diagnostics.get(mount.mount_id)),
      }));
      return { ok: true, value };
    },
    close,
    ...(edit && { edit: createEditApi(call) }),
  };
}

type Call = <Reply extends z.ZodType>(
  request: ViewsRequest,
  reply: Reply,
  signal?: AbortSignal,
) => Promise<ViewCallResult<z.output<Reply>>>;

function createEditApi(call: Call): ViewEditApi {
  /** Null where nobody answered. */
  async function answerTo<T>(signal: AbortSignal, ask: () => Promise<ViewCallResult<T>>) {
    try {
      return await ask();
    } catch (error) {
      reportViewError(error, SITE, signal);
      return null;
    }
  }

  return {
    async snapshot(mount_id, signal) {
      const answer = await answerTo(signal, () =>
        call({ action: "edit_snapshot", mount_id }, EditSnapshotReplySchema, signal),
      );
      if (!answer) return failed("offline");
      if (!answer.ok) return answer;
      const { value } = answer;
      if (value.state === "unavailable") return { ok: true, value };
      const snapshot = decodeEditSnapshot(value.snapshot);
      return snapshot ? { ok: true, value: { state: "ready", snapshot } } : failed("error");
    },
    async publish(mount_id, version, text, signal) {
      const refused = (reason: EditRefusal) => ({ ok: true, value: { state: "refused", reason } }) as const;
      const unknown = { ok: true, value: { state: "unconfirmed", reason: "unknown" } } as const;
      const text_base64 = encodeUtf8Base64(text);
      if (text_base64 === null) return refused("unsupported_encoding");
      if (text_base64.length > MAX_EDIT_BASE64) return refused("too_large");
      const request = { action: "edit_publish", mount_id, version, text_base64 } as const;
      const answer = await answerTo(signal, () => call(request, EditPublishReplySchema, signal));
      if (!answer) return unknown;
      if (!answer.ok) return answer;
      const { value } = answer;
      if (value.state !== "saved") return { ok: true, value };
      const snapshot = decodeEditSnapshot(value.snapshot);
      return snapshot ? { ok: true, value: { ...value, snapshot } } : unknown;
    },
  };
}

function decodeEditSnapshot({ text_base64, line_ending, ...snapshot }: EditSnapshot): DecodedSnapshot | null {
  const text = decodeUtf8Base64(text_base64);
  return text === null ? null : { ...snapshot, text, lineEnding: line_ending };
}

function leaseOf(
  mount: ViewMount,
  status: z.output<typeof ViewsStatusSchema>["mounts"][number] | undefined,
  diagnostic: ViewRootDiagnostic | undefined,
): ViewCallResult<ViewLease> {
  if (status?.mount_id !== mount.mount_id) return failed("error");
  if (status.state === "unavailable") return failed(viewFailureReason(status.error, diagnostic));
  return { ok: true, value: { mount, revision: status.revision, origin: mount.local_origin } };
}

async function refusalOf(
  action: ViewsRequest["action"],
  response: Response,
  diagnostic: ViewRootDiagnostic | undefined,
): Promise<ViewCallResult<never>> {
  const { status } = response;
  const isEdit = action === "edit_snapshot" || action === "edit_publish";
  if (isEdit && status === 426) return failed("unsupported");
  if (isEdit && status === 413) return failed("too_large");
  if (status === 429) {
    const seconds = Number(response.headers.get("retry-after"));
    const retryAfterMs = seconds > 0 ? Math.min(seconds, MAX_RETRY_SECONDS) * 1000 : 1000;
    return { ok: false, reason: "offline", retryAfterMs };
  }
  if (OFFLINE_STATUSES.includes(status)) return failed("offline");
  const refusal = ViewsErrorSchema.safeParse(await response.json());
  if (!refusal.success) return unreadable(refusal.error, ViewsErrorSchema);
  const { code, details } = refusal.data;
  if (action === "edit_snapshot" && status === 422 && code === "invalid_params") return failed("unsupported");
  return failed(viewFailureReason(details?.view_error ?? code, diagnostic));
}

function unreadable(error: unknown, schema: z.ZodType) {
  reportHandledError(error, { site: SITE, failure: { kind: "schema", schema } });
  return failed("error");
}

function viewFailureReason(code: string, diagnostic: ViewRootDiagnostic | undefined): ViewCallFailure {
  switch (code) {
    case "not_found":
      recordViewActivity({ ...diagnostic, reason: code });
      return "missing";
    case "root_removed":
      recordViewActivity({ reason: code });
      return "missing";
    case "revoked":
      recordViewActivity({ reason: code });
      return "revoked";
    case "outside_root":
      showErrorToast({ key: "chat.localPath.failed" }, { key: "local-path" });
      return "error";
    case "too_large":
      return "too_large";
    default:
      return "error";
  }
}

/** Reports what a call threw; one that was given up, or that found no connection, is no fault. */
export function reportViewError(error: unknown, site: string, signal?: AbortSignal): void {
  const expected = signal?.aborted ? "cancel" : isOfflineError(error) ? "offline" : undefined;
  reportHandledError(error, { site, ...(expected && { expected }) });
}
