import { type KeyboardEvent, type PointerEvent, type ReactNode, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { BaseButton } from "../../ui/button";
import { dragPanelWidth, keyboardPanelWidth } from "./panel-state";
import type { SidePanelState } from "./state";

interface SidePanelFrameProps {
  readonly panel: SidePanelState;
  /** Takes the whole width where it lies over the page. */
  readonly fullWidth: boolean;
  /** Lies over the page although there is room beside it. */
  readonly widened: boolean;
  readonly label: string;
  readonly header: ReactNode;
  readonly children: ReactNode;
}

/** A panel at the right edge, as wide as the person makes it. Its content is not drawn again while they do. */
export function SidePanelFrame({ panel, fullWidth, widened, label, header, children }: SidePanelFrameProps) {
  const { text } = useI18n();
  const [dragged, setDragged] = useState<number | null>(null);
  const coversPage = widened || (panel.overlay && fullWidth);
  const width = dragged ?? panel.width;
  const over = "mivo-panel-in absolute inset-y-0 right-0 z-(--z-bar)";
  const place = coversPage
    ? over
    : panel.overlay
      ? `${over} max-w-full shadow-overlay`
      : "relative shrink-0 border-subtle border-l";
  return (
    <>
      {panel.overlay && !coversPage && (
        <BaseButton
          track="panel.hide"
          label={text("panel.hide")}
          availableReadOnly
          tabIndex={-1}
          onClick={panel.dismiss}
          className="absolute inset-0 z-(--z-bar) bg-scrim"
        />
      )}
      <aside
        aria-label={label}
        data-covers-page={coversPage || undefined}
        style={{ width: coversPage ? "100%" : width }}
        className={`flex min-h-0 flex-col bg-sidebar ${place}`}
      >
        {!coversPage && <ResizeHandle panel={panel} width={width} onDrag={setDragged} />}
        {header}
        <div className="min-h-0 flex-1 overflow-y-auto">{children}</div>
      </aside>
    </>
  );
}

interface ResizeHandleProps {
  readonly panel: SidePanelState;
  readonly width: number;
  /** Hears of the width under the pointer; null when the drag is over. */
  readonly onDrag: (width: number | null) => void;
}

/** The panel's left edge, which the pointer and the arrow keys move. */
function ResizeHandle({ panel, width, onDrag }: ResizeHandleProps) {
  const { text } = useI18n();
  const [isHeld, setIsHeld] = useState(false);
  const release = () => {
    setIsHeld(false);
    onDrag(null);
  };
  const grab = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    // What lies under the pointer meanwhile, such as a frame, hears nothing of it.
    event.currentTarget.setPointerCapture(event.pointerId);
    event.currentTarget.focus({ focusVisible: false } as FocusOptions);
    setIsHeld(true);
  };
  const drop = () => {
    if (!isHeld) return;
    if (width !== panel.width) panel.resize(width);
    release();
  };
  const resizeByKey = (event: KeyboardEvent) => {
    const next = keyboardPanelWidth(width, event.key, event.shiftKey, panel.windowWidth);
    if (next === null) return;
    event.preventDefault();
    panel.resize(next);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved.
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={text("panel.resize")}
      aria-valuemin={panel.minWidth}
      aria-valuemax={panel.maxWidth}
      aria-valuenow={width}
      tabIndex={0}
      onPointerDown={grab}
      onPointerMove={({ clientX }) => isHeld && onDrag(dragPanelWidth(clientX, panel.windowWidth))}
      onPointerUp={drop}
      onPointerCancel={release}
      onDoubleClick={panel.reset}
      onKeyDown={resizeByKey}
      className={`absolute inset-y-0 -left-space-4 z-(--z-bar) w-space-8 cursor-col-resize touch-none outline-none transition-shadow duration-(--duration-fast) before:absolute before:inset-y-0 before:left-1/2 before:w-space-2 before:-translate-x-1/2 before:transition-colors before:duration-(--duration-fast) hover:before:bg-strong focus-visible:before:bg-focus-ring ${isHeld ? "before:bg-focus-ring" : ""}`}
    />
  );
}
