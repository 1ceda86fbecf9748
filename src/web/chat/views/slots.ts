import { MAX_LIVE_VIEWS } from "@mivo/shared/runtime/views";
import type { ViewCallFailure, ViewLease } from "./api";
import type { ViewReference } from "./reference";

/** What a view's surface shows. A view that was revoked is `missing`. */
export type ViewPhase = "inactive" | "loading" | "live" | "too_complex" | Exclude<ViewCallFailure, "revoked">;

export interface ViewState {
  readonly phase: ViewPhase;
  readonly url: string | null;
  /** Counts the mounts: a surface loads again with each. */
  readonly generation: number;
  /** The file changed since the person last saw it load. */
  readonly changed: boolean;
  /** The file changed, and the person has not opened it since. */
  readonly updated: boolean;
  /** Counts the changes that were seen. */
  readonly revision: number;
  /** The person has it before them. */
  readonly seen: boolean;
  /** The view cannot start without replacing another one. */
  readonly capacityFull: boolean;
}

export const INACTIVE_VIEW_STATE: ViewState = {
  phase: "inactive",
  url: null,
  generation: 0,
  changed: false,
  updated: false,
  revision: 0,
  seen: false,
  capacityFull: false,
};

/** Stands for one surface. */
export type ViewToken = symbol;

/** What the controller keeps of one view. Only the controller and the functions here change it. */
export interface ViewEntry {
  readonly reference: ViewReference;
  readonly listeners: Set<() => void>;
  /** The surfaces that show the view, in the order in which they came. */
  readonly visible: Set<ViewToken>;
  /** The surface whose frame holds it. */
  owner: ViewToken | null;
  state: ViewState;
  lease: ViewLease | null;
  /** Whether the lease was confirmed since the connection was last lost. */
  validated: boolean;
  /** The lease outlived a lost connection and awaits its check. */
  recovering: boolean;
  /** The generation that its surface has shown last. */
  shown: number | null;
  /** Tells for each surface whether it holds an unsaved edit. */
  readonly drafts: Map<ViewToken, () => boolean>;
  /** The opening or reloading that is under way. */
  request: AbortController | null;
  deadline: ReturnType<typeof setTimeout> | undefined;
  /** Counts towards the views that may be live. */
  active: boolean;
  /** Its surface keeps it running. */
  pinned: boolean;
  paused: boolean;
  /** The file changed while nobody saw it. */
  stale: boolean;
  /** A start that waits for the connection, and whether it was for a changed file. */
  blockedOpen?: boolean | undefined;
}

export const createViewEntry = (reference: ViewReference): ViewEntry => ({
  reference,
  listeners: new Set(),
  visible: new Set(),
  owner: null,
  state: INACTIVE_VIEW_STATE,
  lease: null,
  validated: true,
  recovering: false,
  shown: null,
  drafts: new Map(),
  request: null,
  deadline: undefined,
  active: false,
  pinned: false,
  paused: false,
  stale: false,
});

type Update = (entry: ViewEntry, change: Partial<ViewState>) => void;

export const hasRoom = (entries: Iterable<ViewEntry>): boolean =>
  [...entries].filter(({ active }) => active).length < MAX_LIVE_VIEWS;

export const hasExpired = ({ mount }: ViewLease, withinMs = 0): boolean =>
  Date.parse(mount.expires_at) <= Date.now() + withinMs;

/** What a surface registers its frame with; null unless it holds the view and the view can be loaded. */
export function viewRegistration(
  entry: ViewEntry | undefined,
  token: ViewToken,
): { readonly mount_id: string; readonly origin: string } | null {
  if (!entry || entry.owner !== token || !entry.active || !entry.validated) return null;
  if (!entry.lease || hasExpired(entry.lease)) return null;
  return { mount_id: entry.lease.mount.mount_id, origin: entry.lease.origin };
}

/** The state once a view was mounted, again or for the first time. */
export function nextLiveViewState(
  { state }: ViewEntry,
  lease: ViewLease,
  previous: ViewLease | null,
  url: string,
): ViewState {
  const isChanged = previous !== null && previous.revision !== lease.revision;
  const isReplaced = state.generation > 0 && previous?.mount.mount_id !== lease.mount.mount_id;
  return {
    ...state,
    url,
    generation: state.generation + 1,
    revision: state.revision + (isChanged || isReplaced ? 1 : 0),
    changed: state.changed || isChanged,
    updated: state.updated || isChanged,
  };
}

export const hasUnsavedDraft = ({ owner, drafts }: ViewEntry): boolean =>
  owner !== null && drafts.get(owner)?.() === true;

/** An unsaved edit can only be saved to the mount that it was read from. */
export const mayCloseMount = (entry: ViewEntry, { mount }: ViewLease): boolean =>
  !(hasUnsavedDraft(entry) && entry.lease?.mount.mount_id === mount.mount_id);

export function registerViewDraft(
  entry: ViewEntry | undefined,
  token: ViewToken,
  hasWork: () => boolean,
): () => void {
  entry?.drafts.set(token, hasWork);
  return () => {
    if (entry?.drafts.get(token) === hasWork) entry.drafts.delete(token);
  };
}

function endRequest(entry: ViewEntry): void {
  entry.request?.abort();
  entry.request = null;
  clearTimeout(entry.deadline);
}

/** Ends the view. With `keepDraft` its mount stays while it has an unsaved edit. */
export function stopViewSlot(entry: ViewEntry, keepDraft: boolean, close: (lease: ViewLease) => void): void {
  endRequest(entry);
  Object.assign(entry, {
    blockedOpen: undefined,
    active: false,
    stale: false,
    validated: false,
    shown: null,
  });
  if (entry.lease === null || (keepDraft && hasUnsavedDraft(entry))) return;
  close(entry.lease);
  entry.lease = null;
  entry.recovering = false;
}

/** The connection was lost. What did not run stays as it is. */
export function suspendViewSlots(entries: Iterable<ViewEntry>, update: Update): void {
  for (const entry of entries) {
    endRequest(entry);
    entry.validated = false;
    entry.recovering = entry.lease !== null;
    if (entry.active || entry.recovering) update(entry, { phase: "offline" });
  }
}

/**
 * Whether a start has to wait for the connection. `recheck` asks the Runtime for the views' status, and tells whether
 * the connection still counts as lost.
 */
export function holdWhileSuspended(
  entry: ViewEntry,
  changed: boolean,
  suspended: boolean,
  recheck: () => boolean,
  update: Update,
): boolean {
  const recoversDraft = entry.recovering && hasUnsavedDraft(entry);
  if (!suspended && !recoversDraft) return false;
  const wasOffline = entry.state.phase === "offline";
  if (!wasOffline) update(entry, { phase: "offline" });
  if (recoversDraft) entry.active = true;
  const isStillSuspended = recoversDraft || wasOffline ? recheck() : suspended;
  if (recoversDraft) return true;
  if (!isStillSuspended) return false;
  if (entry.lease === null) entry.blockedOpen = changed || entry.blockedOpen === true;
  return true;
}

/** Whether the view may show the file at this path; without one, any file may have changed. */
export const isFileOf = ({ entry }: ViewReference, path: string | undefined): boolean =>
  path === undefined || `/${path.replaceAll("\\", "/")}`.endsWith(`/${entry}`);

/** Starts what waited for the connection and is still wanted. */
export function startBlockedOpens(
  entries: Iterable<ViewEntry>,
  start: (entry: ViewEntry, changed: boolean) => void,
): void {
  for (const entry of entries) {
    const { blockedOpen } = entry;
    entry.blockedOpen = undefined;
    if (blockedOpen !== undefined && (entry.pinned || entry.visible.size > 0)) start(entry, blockedOpen);
  }
}
