import { type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { LeaveEditDialog } from "../views/editing/leave-dialog";
import type { DraftGuard, PanelTabState, ViewSource, ViewSurface, ViewsPanel } from "../views/panel/context";
import { releaseViewSurface } from "../views/panel/move-element";

type SourceList = Pick<ViewsPanel, "known" | "revision" | "markUpdated" | "reconcileSources">;

/** The files that can be shown, as the chat's links tell of them. */
export function useViewSources(): SourceList {
  const [known, setKnown] = useState<readonly ViewSource[]>([]);
  const [revision, setRevision] = useState(0);
  const [updated] = useState(() => new Map<string, number>());
  const actions = useMemo(
    (): Omit<SourceList, "known" | "revision"> => ({
      markUpdated(key, at) {
        if (at === 0) updated.delete(key);
        else if (updated.get(key) !== at) {
          updated.set(key, at);
          setRevision((count) => count + 1);
        }
      },
      reconcileSources: (removed, added, order) =>
        setKnown((before) => reconciled(before, removed, added, order)),
    }),
    [updated],
  );
  return useMemo(() => ({ known, revision, ...actions }), [known, revision, actions]);
}

/** Sources that `order` does not name come first, as they were. */
function reconciled(
  before: readonly ViewSource[],
  removed: readonly ViewSource[],
  added: readonly ViewSource[],
  order: readonly string[],
): readonly ViewSource[] {
  const gone = new Set(removed);
  const sources = new Map(before.filter((source) => !gone.has(source)).map((source) => [source.id, source]));
  for (const source of added) sources.set(source.id, source);
  const places = new Map(order.map((id, place) => [id, place]));
  const placeOf = ({ id }: ViewSource) => places.get(id) ?? -1;
  return [...sources.values()].sort((one, other) => placeOf(one) - placeOf(other));
}

interface OpenViews extends Pick<ViewsPanel, "views" | "restoreOpenedView"> {
  /** Ends the view of a tab that is closed. */
  readonly release: (id: string) => void;
}

/** Keeps those open views running whose tabs are live. */
export function useOpenViews({ live }: PanelTabState): OpenViews {
  const [surfaces] = useState(() => new Map<string, ViewSurface>());
  const [paused] = useState(() => new Set<string>());
  const [views, setViews] = useState<ReadonlyMap<string, ViewSurface>>(new Map());
  const actions = useMemo(() => {
    const release = (id: string) => {
      releaseViewSurface(surfaces, paused, id);
      setViews(new Map(surfaces));
    };
    return {
      release,
      restoreOpenedView(view: ViewSurface) {
        surfaces.set(view.id, view);
        // The tab may be live already: then it is resumed.
        paused.add(view.id);
        setViews(new Map(surfaces));
        return () => {
          if (surfaces.get(view.id) === view) release(view.id);
        };
      },
    };
  }, [surfaces, paused]);

  useEffect(() => {
    for (const [id, view] of views) {
      if (live.includes(id) || paused.has(id)) continue;
      paused.add(id);
      view.pause();
    }
    // Only then there is room for the others.
    for (const id of live) if (views.has(id) && paused.delete(id)) views.get(id)?.resume();
  }, [views, live, paused]);
  return useMemo(() => ({ views, ...actions }), [views, actions]);
}

interface DraftGuards extends Pick<ViewsPanel, "registerGuard"> {
  /** Does it at once, or, where the tab holds unsaved work, once the person has given that up. */
  readonly leaving: (id: string | null, action: () => void) => void;
  readonly dialog: ReactNode;
}

export function useDraftGuards(): DraftGuards {
  const guards = useRef(new Map<string, DraftGuard>());
  const [pending, setPending] = useState<(() => void) | null>(null);
  const registerGuard = useStableCallback((key: string, guard: DraftGuard) => {
    guards.current.set(key, guard);
    return () => {
      if (guards.current.get(key) === guard) guards.current.delete(key);
    };
  });
  const leaving = useStableCallback((id: string | null, action: () => void) => {
    const guard = id === null ? undefined : guards.current.get(id);
    if (!guard?.hasWork()) return action();
    setPending(() => () => {
      guard.discard();
      action();
    });
  });
  const dialog = <LeaveEditDialog leave={pending} onEnd={() => setPending(null)} />;
  return { registerGuard, leaving, dialog };
}
