import { reportHandledError } from "@mivo/shared/report/handled";
import { MAX_LIVE_VIEWS } from "@mivo/shared/runtime/views";
import { structurallyEqual } from "@mivo/shared/values/equality";
import {
  reportViewError,
  type ViewCallFailure,
  type ViewEditApi,
  type ViewLease,
  type ViewMountStatus,
  type ViewsApi,
} from "./api";
import { viewEntryFromLink, viewUrl } from "./link";
import { folderOfViews, sameViewOwner, type ViewReference, type ViewScope, viewKey } from "./reference";
import {
  createViewEntry,
  hasExpired,
  hasRoom,
  hasUnsavedDraft,
  holdWhileSuspended,
  INACTIVE_VIEW_STATE,
  isFileOf,
  mayCloseMount,
  nextLiveViewState,
  registerViewDraft,
  startBlockedOpens,
  stopViewSlot,
  suspendViewSlots,
  type ViewEntry,
  type ViewState,
  type ViewToken,
  viewRegistration,
} from "./slots";

/** How long until a change that the Runtime did not tell of is noticed. */
const VIEW_POLL_MS = 5000;
const VIEW_LOAD_DEADLINE_MS = 30_000;
/** A coworker often writes a file in several steps. */
const VIEW_CHANGE_DEBOUNCE_MS = 500;
const VIEW_RENEW_MARGIN_MS = 5000;

/** Why a surface could not show what it got. */
type SurfaceFailure = "error" | "too_large" | "too_complex";

/** What a surface has while it watches a view. */
interface ViewWatch {
  /** Tells whether the surface shows the view; the first ones that do run by themselves. */
  visible(shown: boolean): void;
  release(): void;
}

/**
 * Runs the views of the page, two at a time: gets each from the Runtime, keeps it up to date with its file, and brings
 * it back after an outage. A view with an unsaved edit keeps its mount, to which alone the edit can be saved.
 */
export interface ChatViewsController {
  /** What the surface shows of the view; without a token, what any surface shows of it. */
  snapshot(reference: ViewReference, token?: ViewToken): ViewState;
  /** What the surface's frame is registered with before it gets its address. */
  registration(reference: ViewReference, token: ViewToken): ReturnType<typeof viewRegistration>;
  readonly edit: ViewEditApi | undefined;
  /** Lets the surface's unsaved edit protect the view, until the returned function is called. */
  guardDraft(reference: ViewReference, token: ViewToken, hasWork: () => boolean): () => void;
  watch(reference: ViewReference, listener: () => void, token?: ViewToken): ViewWatch;
  /** The person wants the view now. */
  activate(reference: ViewReference, token?: ViewToken): void;
  /** Lets the surface that holds the view keep it running, or no longer. */
  pin(reference: ViewReference, token: ViewToken, pinned: boolean): void;
  /** The surface was shown, or parked. */
  present(reference: ViewReference, shown: boolean): void;
  pause(reference: ViewReference, token: ViewToken): void;
  resume(reference: ViewReference, token: ViewToken): void;
  /** The connection was lost. */
  suspend(): void;
  /** There is a connection: opens what had found none, and checks the rest. */
  reconnected(): void;
  /** The surface shows what that mount gave; for a frame that is once the view itself has spoken. */
  loaded(reference: ViewReference, generation: number): void;
  failed(reference: ViewReference, reason?: SurfaceFailure): void;
  /** A newer message links the same file. */
  refresh(reference: ViewReference): void;
  /** The person has seen the change. */
  acknowledge(reference: ViewReference): void;
  /** Without a path, any file may have changed; without a folder, it may lie in any that the chat has had. */
  fileChanged(place: ViewScope & { readonly folder?: string | undefined }, path?: string): void;
  /** Compares all views with the Runtime's. */
  revalidate(): void;
  dispose(): Promise<void>;
}

const isPageVisible = () => document.visibilityState === "visible";

export function createChatViewsController(client: ViewsApi): ChatViewsController {
  const entries = new Map<string, ViewEntry>();
  const running = new Set<Promise<void>>();
  let statusRead: AbortController | null = null;
  let backoffUntil = 0;
  let isDisposed = false;
  let isSuspended = false;
  let changeTimer: ReturnType<typeof setTimeout> | undefined;
  let unfollowPage = () => {};

  const find = (reference: ViewReference) => entries.get(viewKey(reference));
  const isWanted = ({ pinned, visible }: ViewEntry) => pinned || visible.size > 0;

  function track(work: Promise<void>): void {
    const tracked = work.finally(() => running.delete(tracked));
    running.add(tracked);
  }

  function update(entry: ViewEntry, change: Partial<ViewState>): void {
    const next = { ...entry.state, ...change };
    if (!structurallyEqual(next, entry.state)) entry.state = next;
    // Whether there is room for another view concerns all of them.
    for (const { listeners } of [...entries.values()]) for (const listener of [...listeners]) listener();
  }

  function close({ mount }: ViewLease): void {
    track(client.close(mount.mount_id).catch((error) => reportViewError(error, "chat.views.close")));
  }

  function stop(entry: ViewEntry, keepDraft = false): void {
    stopViewSlot(entry, keepDraft, close);
    const { generation, updated, revision, seen } = entry.state;
    update(entry, { ...INACTIVE_VIEW_STATE, generation, updated, revision, seen });
  }

  function start(entry: ViewEntry, changed = false): void {
    if (isDisposed || Date.now() < backoffUntil || !(entry.active || hasRoom(entries.values()))) return;
    if (holdWhileSuspended(entry, changed, isSuspended, recheck, update) || entry.request) return;
    if (entry.recovering) stop(entry);
    entry.stale = false;
    if (entry.owner === null || !(entry.pinned || entry.visible.has(entry.owner)))
      entry.owner = [...entry.visible][0] ?? entry.owner;
    entry.active = true;
    const { updated, revision } = entry.state;
    const request = begin(entry);
    update(entry, {
      phase: "loading",
      changed,
      updated: changed || updated,
      revision: revision + (changed ? 1 : 0),
    });
    track(load(entry, request, entry.lease));
  }

  /** Gives the view a new request, and both until the deadline. */
  function begin(entry: ViewEntry): AbortController {
    const request = new AbortController();
    entry.request = request;
    clearTimeout(entry.deadline);
    entry.deadline = setTimeout(() => {
      const stage = entry.request === request ? "open" : "iframe";
      reportHandledError(new Error("The view did not load"), {
        site: "chat.views.load",
        sessionId: entry.reference.sessionId,
        failure: { kind: "timeout", stage },
      });
      fail(entry, "error");
    }, VIEW_LOAD_DEADLINE_MS);
    return request;
  }

  async function load(entry: ViewEntry, request: AbortController, lease: ViewLease | null): Promise<void> {
    const { signal } = request;
    const end = () => {
      if (entry.request === request) entry.request = null;
    };
    try {
      const result = lease
        ? await client.reload(lease.mount.mount_id, signal)
        : await client.open(entry.reference, signal);
      if (signal.aborted) {
        if (result.ok && mayCloseMount(entry, result.value)) close(result.value);
        return;
      }
      end();
      if (result.ok) return take(entry, result.value);
      backOff(result.retryAfterMs);
      fail(entry, result.reason, lease ? "reload" : "open");
    } catch (error) {
      end();
      reportViewError(error, "chat.views.load", signal);
      if (!signal.aborted) fail(entry, "offline");
    }
  }

  const backOff = (ms = 0) => {
    backoffUntil = Date.now() + ms;
  };

  /** Shows what the Runtime mounted, if it is what was asked for. */
  function take(entry: ViewEntry, lease: ViewLease): void {
    const url = viewUrl(lease.mount, lease.origin);
    const isExpected = viewEntryFromLink(lease.mount.entry) === entry.reference.entry;
    if (url === null || !isExpected || hasExpired(lease)) {
      reportHandledError(new Error("The Runtime mounted another view"), {
        site: "chat.views.mount",
        failure: { kind: "schema" },
      });
      if (mayCloseMount(entry, lease)) close(lease);
      fail(entry, "error");
      return;
    }
    const previous = entry.lease;
    entry.lease = lease;
    entry.validated = true;
    entry.recovering = false;
    update(entry, nextLiveViewState(entry, lease, previous, url));
  }

  /** `during` tells what found the failure: a view that was revoked meanwhile is opened again. */
  function fail(
    entry: ViewEntry,
    reason: ViewCallFailure | SurfaceFailure,
    during: "open" | "reload" | "status" = "open",
  ): void {
    const { changed } = entry.state;
    stop(entry, true);
    // The mount of an unsaved edit is only asked for again, and not twice in a row.
    const isRecoverable = during === "status" || (during === "reload" && entry.lease === null);
    if (reason === "revoked" && isRecoverable) start(entry, changed);
    else update(entry, { phase: reason === "revoked" ? "missing" : reason, changed });
  }

  function recheck(): boolean {
    revalidate();
    return isSuspended;
  }

  /** A view that ended under an unsaved edit comes back by itself: what it says of that is not to be seen. */
  function bringBackDrafts(): void {
    for (const entry of entries.values())
      if (!entry.active && !entry.paused && entry.lease && isWanted(entry) && hasUnsavedDraft(entry))
        start(entry);
  }

  function revalidate(): void {
    if (isDisposed || !isPageVisible()) return;
    bringBackDrafts();
    if (statusRead || Date.now() < backoffUntil) return;
    if (!isSuspended) for (const entry of entries.values()) renew(entry);
    const checked = [...entries.values()]
      .flatMap((entry) =>
        entry.active && entry.lease && !entry.request ? [{ entry, lease: entry.lease }] : [],
      )
      // With an unsaved edit on its way back there may be one too many.
      .sort((one, other) => Number(other.entry.recovering) - Number(one.entry.recovering));
    if (checked.length > 0) track(check(checked.slice(0, MAX_LIVE_VIEWS)));
    else {
      isSuspended = false;
      startBlockedOpens(entries.values(), start);
    }
  }

  function checkSoon(): void {
    clearTimeout(changeTimer);
    changeTimer = setTimeout(() => {
      if (statusRead) checkSoon();
      else revalidate();
    }, VIEW_CHANGE_DEBOUNCE_MS);
  }

  function renew(entry: ViewEntry): void {
    const { active, lease, recovering, request } = entry;
    if (!active || !lease || recovering || request || !hasExpired(lease, VIEW_RENEW_MARGIN_MS)) return;
    if (hasExpired(lease)) stop(entry, true);
    start(entry);
  }

  type Checked = { readonly entry: ViewEntry; readonly lease: ViewLease };

  async function check(checked: readonly Checked[]): Promise<void> {
    const read = new AbortController();
    statusRead = read;
    const { signal } = read;
    const unchanged = () =>
      checked.filter(({ entry, lease }) => entry.active && !entry.request && entry.lease === lease);
    const failAll = (reason: ViewCallFailure) => {
      if (isSuspended) return;
      for (const { entry } of unchanged()) if (!entry.recovering) fail(entry, reason);
    };
    try {
      const result = await client.status(
        checked.map(({ lease }) => lease.mount.mount_id),
        signal,
      );
      if (signal.aborted) return;
      statusRead = null;
      if (!result.ok) {
        backOff(result.retryAfterMs);
        return failAll(result.reason);
      }
      isSuspended = false;
      for (const { entry, lease } of unchanged())
        compare(
          entry,
          lease,
          result.value.find(({ mountId }) => mountId === lease.mount.mount_id),
        );
      startBlockedOpens(entries.values(), start);
    } catch (error) {
      reportViewError(error, "chat.views.status", signal);
      if (!signal.aborted) failAll("offline");
    } finally {
      if (statusRead === read) statusRead = null;
    }
  }

  function compare(entry: ViewEntry, lease: ViewLease, status: ViewMountStatus | undefined): void {
    if (entry.recovering) recover(entry, lease, status);
    else if (!status) fail(entry, "error");
    else if (status.failure) fail(entry, status.failure, "status");
    else if (hasExpired(lease)) start(entry, true);
    else if (status.revision !== lease.revision) changeShown(entry);
  }

  function changeShown(entry: ViewEntry): void {
    const { seen, revision } = entry.state;
    if (seen) start(entry, true);
    else if (!entry.stale) {
      entry.stale = true;
      update(entry, { updated: true, revision: revision + 1 });
    }
  }

  /** Brings back a view whose lease outlived the outage. */
  function recover(entry: ViewEntry, lease: ViewLease, status: ViewMountStatus | undefined): void {
    if (status?.failure === null && !hasExpired(lease)) {
      entry.validated = true;
      entry.recovering = false;
      const isChanged = status.revision !== lease.revision;
      const isShown = entry.shown === entry.state.generation;
      // What the person did in the view is still there.
      if (isShown) update(entry, { phase: "live" });
      if (isChanged) changeShown(entry);
      else if (!isShown) start(entry);
    } else if (!hasUnsavedDraft(entry)) fail(entry, "revoked", "status");
    else if (status && (status.failure === null || status.failure === "revoked"))
      track(remount(entry, lease));
  }

  /** A Runtime that was started anew can still mount what an unsaved edit was read from. */
  async function remount(entry: ViewEntry, { mount }: ViewLease): Promise<void> {
    const request = begin(entry);
    const { signal } = request;
    const end = () => {
      if (entry.request === request) entry.request = null;
    };
    try {
      const result = await client.reload(mount.mount_id, signal);
      end();
      if (!signal.aborted && result.ok) {
        update(entry, { phase: "loading" });
        return take(entry, result.value);
      }
    } catch (error) {
      end();
      reportViewError(error, "chat.views.load", signal);
    }
    if (!signal.aborted) clearTimeout(entry.deadline);
  }

  function onVisibilityChange(): void {
    statusRead?.abort();
    statusRead = null;
    const pinnedFirst = [...entries.values()].sort((one, other) => Number(other.pinned) - Number(one.pinned));
    for (const entry of pinnedFirst) {
      if (!isPageVisible()) stop(entry, true);
      else if (!entry.paused && isWanted(entry) && hasRoom(entries.values())) start(entry);
    }
  }

  function followPage(): () => void {
    const poll = setInterval(revalidate, VIEW_POLL_MS);
    const listeners = new AbortController();
    const { signal } = listeners;
    document.addEventListener("visibilitychange", onVisibilityChange, { signal });
    for (const event of ["focus", "online"]) window.addEventListener(event, revalidate, { signal });
    return () => {
      clearInterval(poll);
      clearTimeout(changeTimer);
      listeners.abort();
      statusRead?.abort();
      statusRead = null;
    };
  }

  function startIfRoom(entry: ViewEntry): void {
    if (!entry.active && !entry.paused && isPageVisible() && hasRoom(entries.values())) start(entry);
  }

  function activate(reference: ViewReference, token?: ViewToken): void {
    const entry = find(reference);
    if (!entry || !isWanted(entry) || !isPageVisible()) return;
    if (token !== undefined) {
      const isOwner = entry.owner === token;
      if (entry.pinned ? !isOwner : !entry.visible.has(token)) return;
      if (!isOwner) {
        stop(entry, true);
        entry.owner = token;
      }
    }
    if (!entry.active && !hasRoom(entries.values())) {
      const replaced = [...entries.values()].find(({ active, pinned }) => active && !pinned);
      if (!replaced) return;
      stop(replaced, true);
    }
    start(entry, entry.state.changed);
  }

  /** What the person saved themselves is no change of the file that they need to hear of. */
  const publishOver =
    ({ publish }: ViewEditApi): ViewEditApi["publish"] =>
    async (mountId, ...text) => {
      const result = await publish(mountId, ...text);
      if (!result.ok || result.value.state !== "saved") return result;
      const { version } = result.value.snapshot;
      for (const entry of entries.values())
        if (entry.lease?.mount.mount_id === mountId) entry.lease = { ...entry.lease, revision: version };
      return result;
    };

  return {
    snapshot(reference, token) {
      const entry = find(reference);
      const isTheirs = entry && (token === undefined || entry.owner === token);
      const state = isTheirs ? entry.state : INACTIVE_VIEW_STATE;
      return state.phase === "inactive" && !hasRoom(entries.values()) ? withoutRoom(state) : state;
    },
    registration: (reference, token) => viewRegistration(find(reference), token),
    edit: client.edit && { ...client.edit, publish: publishOver(client.edit) },
    guardDraft: (reference, token, hasWork) => registerViewDraft(find(reference), token, hasWork),

    watch(reference, listener, token = Symbol("view")) {
      const key = viewKey(reference);
      const entry = entries.get(key) ?? createViewEntry(reference);
      if (entries.size === 0) unfollowPage = followPage();
      entries.set(key, entry);
      entry.listeners.add(listener);
      return {
        visible(shown) {
          if (shown) {
            entry.visible.add(token);
            startIfRoom(entry);
          } else {
            entry.visible.delete(token);
            if (entry.owner === token && !entry.pinned) stop(entry, true);
          }
        },
        release() {
          entry.visible.delete(token);
          entry.listeners.delete(listener);
          const isUnwatched = entry.listeners.size === 0;
          if (entry.owner === token || isUnwatched) {
            stop(entry);
            Object.assign(entry, { owner: null, pinned: false });
          }
          if (!isUnwatched || entries.get(key) !== entry) return;
          entries.delete(key);
          if (entries.size === 0) unfollowPage();
        },
      };
    },
    activate,
    pin(reference, token, pinned) {
      const entry = find(reference);
      if (entry?.owner !== token) return;
      entry.pinned = pinned;
      entry.paused = false;
      if (pinned) return;
      stop(entry);
      if (entry.visible.has(token)) startIfRoom(entry);
    },
    present(reference, shown) {
      const entry = find(reference);
      if (!entry) return;
      update(entry, { seen: shown });
      if (!shown || !entry.stale) return;
      entry.stale = false;
      start(entry, true);
    },
    pause(reference, token) {
      const entry = find(reference);
      if (entry?.owner !== token) return;
      entry.pinned = false;
      entry.paused = true;
      stop(entry, true);
    },
    resume(reference, token) {
      const entry = find(reference);
      if (!entry || (entry.owner !== null && entry.owner !== token)) return;
      Object.assign(entry, { owner: token, paused: false, pinned: true });
      if (!entry.active) activate(reference, token);
    },

    suspend() {
      isSuspended = true;
      statusRead?.abort();
      statusRead = null;
      suspendViewSlots(entries.values(), update);
    },
    reconnected() {
      for (const entry of entries.values())
        if (entry.lease === null && entry.state.phase === "offline") entry.blockedOpen ??= false;
      revalidate();
    },
    loaded(reference, generation) {
      const entry = find(reference);
      if (!entry || entry.request || entry.state.generation !== generation || entry.state.url === null)
        return;
      clearTimeout(entry.deadline);
      entry.shown = generation;
      const { seen, updated } = entry.state;
      update(entry, { phase: "live", changed: false, updated: updated && !seen });
    },
    failed(reference, reason = "error") {
      const entry = find(reference);
      if (entry) fail(entry, reason);
    },
    refresh(reference) {
      const entry = find(reference);
      if (!entry) return;
      update(entry, { updated: true, revision: entry.state.revision + 1 });
      if (entry.active) start(entry, true);
    },
    acknowledge(reference) {
      const entry = find(reference);
      if (entry?.state.updated) update(entry, { updated: false });
    },
    fileChanged({ folder, ...scope }, path) {
      for (const entry of entries.values()) {
        const { reference, active, state } = entry;
        if (!sameViewOwner(reference, scope)) continue;
        const isElsewhere = folder !== undefined && folder !== folderOfViews(reference.sessionId);
        // What a page reads beside its own file, only the Runtime knows.
        if (active) checkSoon();
        else if (!isElsewhere && isFileOf(reference, path))
          update(entry, { updated: true, revision: state.revision + 1 });
      }
    },
    revalidate,
    async dispose() {
      isDisposed = true;
      unfollowPage();
      for (const entry of entries.values()) stop(entry);
      while (running.size > 0) await Promise.allSettled(running);
    },
  };
}

const roomless = new WeakMap<ViewState, ViewState>();

/** The same object for the same state, as whoever subscribes to it expects. */
function withoutRoom(state: ViewState): ViewState {
  const known = roomless.get(state) ?? { ...state, capacityFull: true };
  roomless.set(state, known);
  return known;
}
