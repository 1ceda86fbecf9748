import type { EditRefusal } from "@mivo/shared/runtime/views";
import type { MessageKey } from "../../../i18n/catalogs/en/index";
import type { KeptEdit } from "../../../stores/kept-edit";
import type {
  DecodedSnapshot,
  EditPublishOutcome,
  EditSnapshotOutcome,
  ViewCallFailure,
  ViewEditApi,
} from "../api";

type UnconfirmedReason = Extract<EditPublishOutcome, { readonly state: "unconfirmed" }>["reason"];

/** What came of the last attempt to save, where it did not simply succeed. */
export type ViewEditNotice =
  | { readonly kind: "failed"; readonly reason: ViewCallFailure }
  | { readonly kind: "unconfirmed"; readonly reason: UnconfirmedReason }
  | { readonly kind: "refused"; readonly reason: EditRefusal };

export interface ViewEditState {
  readonly mode: "preview" | "edit";
  /** `loading` until the file was read for editing. */
  readonly status: "loading" | "ready" | "saving" | "unavailable";
  /** Why the file cannot be edited; `unsupported` where no file can. */
  readonly unavailable: EditRefusal | "unsupported" | null;
  /** The file that the draft began with. What an earlier page had read of it is known only once it is read again. */
  readonly base: { readonly version: string | null; readonly text: string | null } | null;
  readonly draft: string;
  /** The file is another one than the draft began with. */
  readonly conflict: boolean;
  /** The file may have changed, and has to be read again to find out. */
  readonly stale: boolean;
  readonly notice: ViewEditNotice | null;
  /** The latest file, while the person looks at that in place of the draft. */
  readonly latest: DecodedSnapshot | null;
}

export const INITIAL_VIEW_EDIT: ViewEditState = {
  mode: "preview",
  status: "loading",
  unavailable: null,
  base: null,
  draft: "",
  conflict: false,
  stale: false,
  notice: null,
  latest: null,
};

export const hasUnsavedEdit = ({ base, draft }: ViewEditState): boolean =>
  base !== null && draft !== base.text;

export const canSaveViewEdit = (state: ViewEditState): boolean =>
  state.status === "ready" && state.mode === "edit" && !state.conflict && hasUnsavedEdit(state);

/** What a view's text is read from and saved to. */
export interface ViewEditTarget {
  readonly mountId: string;
  readonly edit: ViewEditApi;
}

export const sameViewEditSession = (one: ViewEditTarget | null, other: ViewEditTarget | null): boolean =>
  one !== null && other !== null && one.edit === other.edit && one.mountId === other.mountId;

const viewEditFromSnapshot = (outcome: EditSnapshotOutcome): ViewEditState =>
  outcome.state === "ready"
    ? { ...INITIAL_VIEW_EDIT, status: "ready", base: outcome.snapshot, draft: outcome.snapshot.text }
    : { ...INITIAL_VIEW_EDIT, status: "unavailable", unavailable: outcome.reason };

export type ViewEditAction =
  | { readonly type: "load" | "unsupported" | "save" | "fileChanged" | "closeLatest" | "cancel" }
  | { readonly type: "restored"; readonly left: KeptEdit }
  | { readonly type: "loaded" | "checked"; readonly outcome: EditSnapshotOutcome }
  | { readonly type: "mode"; readonly mode: ViewEditState["mode"] }
  | { readonly type: "input"; readonly text: string }
  | { readonly type: "published"; readonly outcome: EditPublishOutcome }
  | { readonly type: "failed"; readonly reason: ViewCallFailure }
  | { readonly type: "latest"; readonly snapshot: DecodedSnapshot };

export function viewEditReducer(state: ViewEditState, action: ViewEditAction): ViewEditState {
  const { mode, status } = state;
  const isWaiting = status === "loading" || status === "unavailable";
  switch (action.type) {
    case "load":
      return { ...INITIAL_VIEW_EDIT, mode };
    case "loaded": {
      const loaded = viewEditFromSnapshot(action.outcome);
      return loaded.status === "ready" ? { ...loaded, mode } : loaded;
    }
    case "restored": {
      const { version, text: draft } = action.left;
      const base = { version, text: null };
      return { ...INITIAL_VIEW_EDIT, mode: "edit", status: "ready", base, draft, stale: true };
    }
    case "unsupported":
      return { ...INITIAL_VIEW_EDIT, status: "unavailable", unavailable: "unsupported" };
    case "mode":
      if (action.mode === "preview") return toPreview(state);
      return isWaiting ? state : { ...state, mode: "edit" };
    case "input":
      return status === "ready" && mode === "edit" ? withDraft(state, action.text) : state;
    case "save":
      return canSaveViewEdit(state) ? { ...state, status: "saving", notice: null } : state;
    case "published":
      return status === "saving" ? applyViewPublishOutcome(state, action.outcome) : state;
    case "failed":
      if (status !== "saving") return state;
      return { ...state, status: "ready", notice: { kind: "failed", reason: action.reason } };
    case "fileChanged":
      if (status === "loading" || state.unavailable === "unsupported") return state;
      // What could not be edited may be another file by now.
      if (status === "unavailable") return INITIAL_VIEW_EDIT;
      return status === "ready" && mode === "preview"
        ? toPreview({ ...state, stale: true })
        : { ...state, stale: true };
    case "checked":
      return status === "ready" ? withLatestFile(state, action.outcome) : state;
    case "latest":
      return { ...state, latest: action.snapshot };
    case "closeLatest":
      return { ...state, latest: null };
    case "cancel": {
      if (status === "saving") return state;
      const stale = state.stale || state.conflict;
      const draft = state.base?.text ?? "";
      return toPreview({ ...state, draft, stale, conflict: false, notice: null, latest: null });
    }
  }
}

/** The view itself shows the latest file. Only what was just saved is nowhere to be read but here. */
const toPreview = (state: ViewEditState): ViewEditState =>
  state.stale ? INITIAL_VIEW_EDIT : { ...state, mode: "preview" };

/** The refusals that another text may end. */
const TYPING_CLEARS_REFUSALS: readonly string[] = [
  "too_large",
  "unsupported_encoding",
] satisfies EditRefusal[];

function withDraft(state: ViewEditState, draft: string): ViewEditState {
  const { base, notice, conflict } = state;
  const isMended = notice?.kind === "refused" && TYPING_CLEARS_REFUSALS.includes(notice.reason);
  // Whoever has taken back their changes can go on with the latest file.
  const stale = state.stale || (conflict && draft === base?.text);
  return { ...state, draft, stale, notice: isMended ? null : notice };
}

/** Compares the draft with the file as it is now. Nothing that the person wrote is replaced. */
function withLatestFile(before: ViewEditState, outcome: EditSnapshotOutcome): ViewEditState {
  const state = { ...before, stale: false };
  const isUnsaved = hasUnsavedEdit(state);
  if (outcome.state === "unavailable") return isUnsaved ? state : viewEditFromSnapshot(outcome);
  const { snapshot } = outcome;
  const began = state.base?.version;
  if (began === null || snapshot.version === began) return { ...state, base: snapshot, conflict: false };
  if (isUnsaved && snapshot.text !== state.draft) return { ...state, conflict: true };
  return { ...state, base: snapshot, draft: snapshot.text, conflict: false, notice: null };
}

function applyViewPublishOutcome(state: ViewEditState, outcome: EditPublishOutcome): ViewEditState {
  const ready = { ...state, status: "ready" } as const;
  switch (outcome.state) {
    case "saved":
      return toPreview({ ...viewEditFromSnapshot({ ...outcome, state: "ready" }), stale: state.stale });
    case "unconfirmed": {
      const stale = state.stale || outcome.reason === "unknown";
      return { ...ready, stale, notice: { kind: "unconfirmed", reason: outcome.reason } };
    }
    case "refused":
      return outcome.reason === "changed"
        ? { ...ready, conflict: true, notice: null }
        : { ...ready, notice: { kind: "refused", reason: outcome.reason } };
  }
}

const VIEW_EDIT_READ_ONLY_KEYS: Partial<Record<string, MessageKey>> = {
  unsupported_file: "chat.views.edit.readOnly.file",
  unsupported_encoding: "chat.views.edit.readOnly.encoding",
  unsupported_line_endings: "chat.views.edit.readOnly.lineEndings",
  too_large: "chat.views.edit.readOnly.size",
  unsupported_type: "chat.views.edit.readOnly.type",
} satisfies Partial<Record<EditRefusal, MessageKey>>;

const VIEW_EDIT_REFUSAL_KEYS: Partial<Record<string, MessageKey>> = {
  too_large: "chat.views.edit.refused.size",
  unsupported_encoding: "chat.views.edit.refused.encoding",
  publish_failed: "chat.views.edit.refused.write",
  unsupported_file: "chat.views.edit.refused.locked",
  unsupported_type: "chat.views.edit.refused.locked",
  unsupported_line_endings: "chat.views.edit.refused.locked",
} satisfies Partial<Record<EditRefusal, MessageKey>>;

/** Says why a file cannot be edited. */
export const viewReadOnlyKey = (reason: ViewEditState["unavailable"]): MessageKey =>
  VIEW_EDIT_READ_ONLY_KEYS[reason ?? ""] ?? "chat.views.edit.readOnly.gone";

/** Says why a text was not saved. */
export const viewRefusalKey = (reason: EditRefusal): MessageKey =>
  VIEW_EDIT_REFUSAL_KEYS[reason] ?? "chat.views.edit.refused.gone";
