import { type KeyboardEvent, type PointerEvent, type ReactNode, useId, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { SIDEBAR_WIDTH } from "../../ui/pane-widths";
import { useDockedPanelWidth, useWindowWidth } from "../../ui/window-size";
import { readSidebarWidth, writeSidebarWidth } from "./storage";
import { clampSidebarWidth, maxSidebarWidth, widthAfterKey } from "./width";

interface Drag {
  readonly pointerId: number;
  readonly startX: number;
  readonly startWidth: number;
  readonly preview: number;
}

/**
 * As wide as the person made it, as far as there is room. A small window changes nothing of what they chose, and a drag
 * does only where it ends.
 */
export function SidebarResizeFrame({ children }: { readonly children: ReactNode }) {
  const { text } = useI18n();
  const id = useId();
  const [preferred, setPreferred] = useState(() => readSidebarWidth() ?? SIDEBAR_WIDTH.usual);
  const [drag, setDrag] = useState<Drag | null>(null);
  const max = maxSidebarWidth(useWindowWidth(), useDockedPanelWidth());
  const clamp = (width: number) => clampSidebarWidth(width, max);
  const width = clamp(drag?.preview ?? preferred);

  function commit(next: number) {
    setPreferred(next);
    writeSidebarWidth(next);
  }
  function grab(event: PointerEvent<HTMLDivElement>) {
    if (event.button !== 0 || drag) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    setDrag({ pointerId: event.pointerId, startX: event.clientX, startWidth: width, preview: width });
  }
  function move({ pointerId, clientX }: PointerEvent) {
    if (drag?.pointerId === pointerId)
      setDrag({ ...drag, preview: clamp(drag.startWidth + clientX - drag.startX) });
  }
  function drop({ pointerId }: PointerEvent) {
    if (drag?.pointerId !== pointerId) return;
    setDrag(null);
    if (width !== clamp(preferred)) commit(width);
  }
  function resizeByKey(event: KeyboardEvent) {
    const next = widthAfterKey(event, width, max);
    if (next === null) return;
    event.preventDefault();
    if (next !== width) commit(next);
  }
  return (
    <div className="relative flex h-full shrink-0" style={{ width }}>
      <div id={id} className="flex min-w-0 flex-1">
        {children}
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved. */}
      <div
        role="separator"
        aria-orientation="vertical"
        aria-label={text("sidebar.resize")}
        aria-controls={id}
        aria-valuemin={SIDEBAR_WIDTH.min}
        aria-valuemax={max}
        aria-valuenow={width}
        tabIndex={0}
        onPointerDown={grab}
        onPointerMove={move}
        onPointerUp={drop}
        onPointerCancel={() => setDrag(null)}
        onLostPointerCapture={() => setDrag(null)}
        onDoubleClick={() => commit(SIDEBAR_WIDTH.usual)}
        onKeyDown={resizeByKey}
        className={`mivo-no-drag absolute inset-y-0 -right-space-4 z-(--z-bar) w-space-8 cursor-col-resize touch-none outline-none before:absolute before:inset-y-0 before:left-1/2 before:w-space-2 before:-translate-x-1/2 before:transition-colors before:duration-(--duration-fast) hover:before:bg-strong focus-visible:before:bg-focus-ring ${drag ? "before:bg-focus-ring" : ""}`}
      />
    </div>
  );
}
