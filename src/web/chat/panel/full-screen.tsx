import { type ReactNode, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { hasWindowControls } from "../../device/window-state";
import { useI18n } from "../../i18n/use-i18n";
import { focusElement, trapTabKey } from "../../ui/focus";

interface FullScreenViewProps {
  readonly title: string;
  /** The view, with a button in an element marked `data-view-close`. */
  readonly children: ReactNode;
}

/** One view over the whole window. The focus stays in it, also where it came out of a frame. */
export function FullScreenView({ title, children }: FullScreenViewProps) {
  const { text } = useI18n();
  const view = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const find = (selector: string) => view.current?.querySelector<HTMLElement>(selector);
    const focusClose = () => focusElement(find("[data-view-close] button"));
    // Whoever is writing goes on with that.
    const text = find("[data-markdown-editor]:not([inert] *)");
    if (text) focusElement(text);
    else focusClose();
    const onFocusIn = ({ target }: FocusEvent) => {
      if (!(target instanceof Element) || view.current?.contains(target)) return;
      // What the view asks and offers opens above it.
      if (!target.closest("dialog, [data-component=menu]")) focusClose();
    };
    document.addEventListener("focusin", onFocusIn);
    return () => document.removeEventListener("focusin", onFocusIn);
  }, []);
  return createPortal(
    <div
      role="dialog"
      aria-modal="true"
      aria-label={text("chat.views.frameTitle", { title })}
      className="fixed inset-0 z-(--z-dialog) flex flex-col bg-canvas pt-[env(safe-area-inset-top)] pr-[env(safe-area-inset-right)] pb-[env(safe-area-inset-bottom)] pl-[env(safe-area-inset-left)] text-primary"
    >
      {hasWindowControls() && <div className="mivo-drag h-control shrink-0" />}
      <FocusStop />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys come from what is inside. */}
      <div ref={view} onKeyDown={trapTabKey} className="flex min-h-0 flex-1 flex-col">
        {children}
      </div>
      <FocusStop />
    </div>,
    document.body,
  );
}

/** Takes the focus that leaves a frame at its end or beginning, where no key is heard. */
// biome-ignore lint/a11y/noNoninteractiveTabindex: it gives the focus back at once.
const FocusStop = () => <span tabIndex={0} />;
