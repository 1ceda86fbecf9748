import { createExternalStore, type ExternalStore } from "@mivo/shared/stores/external-store";
import { useEffect, useRef, useState } from "react";
import { useStore } from "../../../hooks/use-store";
import { forgetEdit, type KeptEdit, keepEdit, keptEdit } from "../../../stores/kept-edit";
import type { noteDraftsOf } from "../reference";
import {
  canSaveViewEdit,
  hasUnsavedEdit,
  INITIAL_VIEW_EDIT,
  sameViewEditSession,
  type ViewEditAction,
  type ViewEditState,
  type ViewEditTarget,
  viewEditReducer,
} from "./state";

interface SessionState {
  readonly state: ViewEditState;
  /** What the draft's base was read from, to which alone the draft can be saved. */
  readonly source: ViewEditTarget | null;
  readonly target: ViewEditTarget | null;
}

interface ViewEditActions {
  readonly setMode: (mode: ViewEditState["mode"]) => void;
  readonly input: (text: string) => void;
  readonly save: () => void;
  /** Gives up what is not saved. */
  readonly cancel: () => void;
  readonly openLatest: () => void;
  readonly closeLatest: () => void;
}

export interface ViewEditSession extends ViewEditActions {
  readonly state: ViewEditState;
  /** Whether the draft can be saved to what the view is served from now. */
  readonly available: boolean;
}

interface ViewEditRun
  extends ViewEditActions,
    Pick<ExternalStore<SessionState>, "getSnapshot" | "subscribe"> {
  /** Tells what the view is served from; null while it is not. */
  readonly follow: (target: ViewEditTarget | null) => void;
  readonly fileChanged: () => void;
  /** Takes up an edit that an earlier page has left unsaved. */
  readonly restore: (left: KeptEdit) => void;
  readonly end: () => void;
}

/**
 * The edit of one text, from reading the file to saving it. Nothing is read before the person wants to edit. `prepare`
 * gets the editor ready meanwhile.
 */
export function createViewEdit(prepare: () => Promise<void> = async () => {}): ViewEditRun {
  const store = createExternalStore<SessionState>({ state: INITIAL_VIEW_EDIT, source: null, target: null });
  let requests = new AbortController();
  /** Whether the file is being read, to begin or to compare. */
  let isReading = false;
  /** How often the file has changed. */
  let changes = 0;

  const now = () => store.getSnapshot();
  const dispatch = (action: ViewEditAction, change: Partial<SessionState> = {}) =>
    store.set({ ...now(), ...change, state: viewEditReducer(now().state, action) });

  const abandonRequests = () => {
    requests.abort();
    requests = new AbortController();
    isReading = false;
  };

  /** Runs one reading at a time; it is given up with all other requests. */
  async function reading(read: (signal: AbortSignal) => Promise<void>): Promise<void> {
    if (isReading) return;
    isReading = true;
    const { signal } = requests;
    const before = changes;
    try {
      await read(signal);
    } finally {
      if (!signal.aborted) isReading = false;
    }
    if (signal.aborted) return;
    if (changes !== before) dispatch({ type: "fileChanged" });
    if (changes !== before) await compare();
  }

  const begin = () =>
    reading(async (signal) => {
      dispatch({ type: "load" });
      const { target } = now();
      const [result] = await Promise.all([target?.edit.snapshot(target.mountId, signal), prepare()]);
      if (signal.aborted) return;
      if (result?.ok) {
        dispatch({ type: "loaded", outcome: result.value }, { source: target });
        dispatch({ type: "mode", mode: "edit" });
      } else if (result?.reason === "unsupported") dispatch({ type: "unsupported" });
      else dispatch({ type: "loaded", outcome: { state: "unavailable", reason: "read_timeout" } });
    });

  /** Reads a file again that may have changed. Without an answer that is left to the next connection or change. */
  const compare = async () => {
    const { state, source, target } = now();
    if (!state.stale || state.status !== "ready" || !target) return;
    if (hasUnsavedEdit(state) && !sameViewEditSession(source, target)) return;
    await reading(async (signal) => {
      const result = await target.edit.snapshot(target.mountId, signal);
      if (signal.aborted || !result.ok) return;
      const isOther = !sameViewEditSession(source, target);
      // The person may have begun to write meanwhile, and what they began with is served no more.
      if (isOther && hasUnsavedEdit(now().state)) return;
      dispatch({ type: "checked", outcome: result.value }, { source: target });
    });
  };

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    follow(target) {
      const before = now();
      if (before.target === target || sameViewEditSession(before.target, target)) return;
      store.set({ ...before, target });
      void compare();
    },
    fileChanged() {
      changes += 1;
      dispatch({ type: "fileChanged" });
      void compare();
    },
    restore(left) {
      dispatch({ type: "restored", left }, { source: now().target });
      void compare();
    },
    setMode(mode) {
      const { status, unavailable } = now().state;
      const isUnread = status === "loading" || unavailable === "read_timeout";
      if (mode === "edit" && isUnread) void begin();
      else dispatch({ type: "mode", mode });
    },
    input(text) {
      dispatch({ type: "input", text });
      if (!hasUnsavedEdit(now().state)) void compare();
    },
    async save() {
      const { state, source, target } = now();
      if (!state.base?.version || !canSaveViewEdit(state)) return;
      if (target && !sameViewEditSession(source, target)) return;
      dispatch({ type: "save" });
      if (!target) return dispatch({ type: "failed", reason: "offline" });
      const { signal } = requests;
      const result = await target.edit.publish(target.mountId, state.base.version, state.draft, signal);
      if (signal.aborted) return;
      if (result.ok) dispatch({ type: "published", outcome: result.value });
      else dispatch({ type: "failed", reason: result.reason });
      await compare();
    },
    cancel() {
      if (now().state.status === "saving") return;
      abandonRequests();
      dispatch({ type: "cancel" });
      void compare();
    },
    async openLatest() {
      const { source, target } = now();
      if (!target || (source && !sameViewEditSession(source, target))) return;
      const { signal } = requests;
      const result = await target.edit.snapshot(target.mountId, signal);
      if (!signal.aborted && result.ok && result.value.state === "ready")
        dispatch({ type: "latest", snapshot: result.value.snapshot });
    },
    closeLatest: () => dispatch({ type: "closeLatest" }),
    end: abandonRequests,
  };
}

/** The edit of a view's text. `generation` rises with each change of the file. */
export function useViewEditSession(
  editing: ViewEditTarget | null,
  [draftId, earlierId]: ReturnType<typeof noteDraftsOf>,
  generation: number,
  prepare?: () => Promise<void>,
): ViewEditSession {
  const [run] = useState(() => createViewEdit(prepare));
  const { state, source } = useStore(run);
  const isFollowed = useRef(false);
  useEffect(() => {
    run.follow(editing);
    if (!editing || isFollowed.current) return;
    isFollowed.current = true;
    void keptEdit(draftId, earlierId).then(
      (left) => left && !run.getSnapshot().state.base && run.restore(left),
    );
  }, [run, editing, draftId, earlierId]);
  const { base, draft } = state;
  useEffect(() => {
    if (!base) return;
    if (draft === base.text) forgetEdit(draftId);
    else keepEdit(draftId, { text: draft, version: base.version });
  }, [draftId, base, draft]);
  const cancel = () => {
    run.cancel();
    // The view may be gone before it is drawn again.
    if (!hasUnsavedEdit(run.getSnapshot().state)) forgetEdit(draftId);
  };
  const seen = useRef(generation);
  useEffect(() => {
    if (seen.current !== generation) run.fileChanged();
    seen.current = generation;
  }, [run, generation]);
  useEffect(() => run.end, [run]);
  return { ...run, cancel, state, available: sameViewEditSession(source, editing) };
}
