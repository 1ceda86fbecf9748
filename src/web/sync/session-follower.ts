import { isOpenSessionState, type SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { waitsForPerson } from "@mivo/shared/runtime/session-work";

// Which sessions' events and live text the event socket sends.

interface SessionFollowerOptions {
  watch(sessionId: string): void;
  unwatch(sessionId: string): void;
  /** The person came to a chat, or asks for its history again. */
  onFocus(sessionId: string): void;
}

/**
 * "legacy": the Runtime cannot list all statuses at once, so every open session is followed. "attention": only
 * those that wait for the person are, with the sessions they work for, beside what is on screen.
 */
type Mode = "not_loaded" | "legacy" | "attention";

export type SessionFollower = ReturnType<typeof createSessionFollower>;

// What is on screen belongs to the screens alone: it outlives every connection.
let focused: string | null = null;
/** The screens that keep a session followed. */
const retained = new Map<string, Set<symbol>>();
let current: SessionFollower | null = null;

/** The page's new follower. */
export function createSessionFollower({ watch, unwatch, onFocus }: SessionFollowerOptions) {
  let mode: Mode = "not_loaded";
  /** The other sessions of the focused chat. */
  const focusedWatches = new Set<string>();
  const open = new Set<string>();
  /** The sessions that wait for the person, each with the session it works for. */
  const waiting = new Map<string, string | null>();
  let attention: ReadonlySet<string> = new Set();

  function isFollowed(id: string): boolean {
    if (id === focused || retained.has(id)) return true;
    return mode === "attention" ? attention.has(id) || focusedWatches.has(id) : open.has(id);
  }
  function release(id: string) {
    if (!isFollowed(id)) unwatch(id);
  }

  function followLegacy(id: string, state: SessionState) {
    if (isOpenSessionState(state)) open.add(id);
    else open.delete(id);
    if (isFollowed(id)) watch(id);
    else unwatch(id);
  }

  function noteWaiting(status: SessionStatus) {
    if (waitsForPerson(status)) waiting.set(status.session_id, status.parent_session_id);
    else waiting.delete(status.session_id);
  }
  function followWaiting() {
    const before = attention;
    attention = new Set([...waiting].flat().filter((id) => id !== null));
    for (const id of attention) watch(id);
    for (const id of before) if (!attention.has(id)) release(id);
  }

  const follower = {
    isSelective: () => mode === "attention",

    loadLegacy(statuses: Iterable<SessionStatus>) {
      mode = "legacy";
      for (const { session_id, state } of statuses) followLegacy(session_id, state);
    },
    followLegacy,

    loadAttention(statuses: Iterable<SessionStatus>) {
      mode = "attention";
      waiting.clear();
      for (const status of statuses) noteWaiting(status);
      followWaiting();
      for (const id of retained.keys()) watch(id);
    },

    /** Takes a session's newest status. */
    follow(status: SessionStatus) {
      if (mode === "legacy") followLegacy(status.session_id, status.state);
      if (mode !== "attention") return;
      noteWaiting(status);
      followWaiting();
    },

    /** Follows one more session of the focused chat. */
    watchFocused(id: string) {
      focusedWatches.add(id);
      watch(id);
    },

    /** The focus has moved from `previous`, or was asked for again. */
    focusMoved(previous: string | null) {
      if (previous !== focused) releaseFocused(previous);
      if (focused !== null) onFocus(focused);
    },
    releaseFocused,

    retain: watch,
    release,

    stop() {
      if (current === follower) current = null;
    },
  };

  function releaseFocused(previous: string | null) {
    const former = new Set(focusedWatches);
    if (previous !== null) former.add(previous);
    focusedWatches.clear();
    if (mode !== "legacy") for (const id of former) release(id);
  }

  current = follower;
  return follower;
}

/** The chat or session on screen, whose history and status are kept fresh. */
export const focusedSession = (): string | null => focused;

/** Makes this the chat on screen. Doing so again reads its history again. */
export function focusChat(sessionId: string): void {
  const previous = focused;
  focused = sessionId;
  current?.focusMoved(previous);
}

/** Called when the chat leaves the screen; another one may have taken its place already. */
export function closeFocusedSession(sessionId: string): void {
  if (focused !== sessionId) return;
  focused = null;
  current?.releaseFocused(sessionId);
}

/** Keeps the sessions followed until the returned function is called. The ids are separated by commas. */
export function retainFollowedSessions(sessionIds: string): () => void {
  const ids = sessionIds.split(",").filter((id) => id !== "");
  const holder = Symbol(sessionIds);
  for (const id of ids) {
    const holders = retained.get(id);
    if (holders) holders.add(holder);
    else retained.set(id, new Set([holder]));
    if (current?.isSelective()) current.retain(id);
  }
  return () => {
    for (const id of ids) {
      const holders = retained.get(id);
      if (!holders?.delete(holder) || holders.size > 0) continue;
      retained.delete(id);
      if (current?.isSelective()) current.release(id);
    }
  };
}

/**
 * The same for one session whose events the socket brings from the first on. Null where it does not: then they have
 * to be read.
 */
export const retainSessionHistory = (sessionId: string): (() => void) | null =>
  current?.isSelective() ? retainFollowedSessions(sessionId) : null;
