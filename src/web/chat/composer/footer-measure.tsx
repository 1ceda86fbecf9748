import { structurallyEqual } from "@mivo/shared/values/equality";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { ComposerFoldContext, composerFold, type FooterWidths, FULL_FOLD } from "./footer-fold";

interface ComposerFooterMeasureProps {
  /** Another text whenever something else stands in the row. */
  readonly measureKey: string;
  readonly children: ReactNode;
}

/** The row under a message box. It tells what stands in it how much of itself there is room for. */
export function ComposerFooterMeasure({ measureKey, children }: ComposerFooterMeasureProps) {
  const row = useRef<HTMLDivElement>(null);
  const [fold, setFold] = useState(FULL_FOLD);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for what is in the row.
  useLayoutEffect(() => {
    const footer = row.current;
    if (!footer) return;
    const measure = () => {
      const next = composerFold(footerWidths(footer));
      setFold((known) => (structurallyEqual(known, next) ? known : next));
    };
    measure();
    const sizes = new ResizeObserver(measure);
    for (const element of [footer, ...footer.children]) sizes.observe(element);
    return () => sizes.disconnect();
  }, [measureKey]);
  return (
    <div className="relative min-w-0">
      <div ref={row} className="flex min-h-[1lh] min-w-0 items-center gap-space-8 px-space-14 text-caption">
        <ComposerFoldContext value={fold}>{children}</ComposerFoldContext>
      </div>
    </div>
  );
}

/** As much of a model's name as always shows, in pixels. */
const LEAST_MODEL = 16;

/** Measured on a copy that nobody sees, in which everything is as wide as it would like to be. */
function footerWidths(footer: HTMLElement): FooterWidths {
  const copy = footer.cloneNode(true) as HTMLElement;
  copy.inert = true;
  copy.ariaHidden = "true";
  Object.assign(copy.style, { position: "absolute", visibility: "hidden", width: "max-content" });
  const find = (what: string) => copy.querySelector<HTMLElement>(what);
  for (const item of copy.children) {
    item.classList.remove("sr-only");
    if (item instanceof HTMLElement) Object.assign(item.style, { flex: "none", maxWidth: "none" });
  }
  const model = find("[data-engine-model]");
  if (model) Object.assign(model.style, { flex: "none", overflow: "visible" });
  footer.after(copy);
  const widthOf = (element: HTMLElement | null) => element?.getBoundingClientRect().width ?? 0;

  const mode = find("[data-footer-item=mode]");
  const foldParts = [...(mode?.querySelectorAll<HTMLElement>("[data-mode-fold-part]") ?? [])];
  for (const part of foldParts) part.classList.remove("hidden");
  const chip = widthOf(find("[data-footer-item=chip]"));
  const modelWidth = widthOf(model);
  const full = { hint: widthOf(find("[data-footer-item=hint]")), mode: widthOf(mode) };
  for (const part of foldParts) part.style.display = "none";
  const modeIcon = widthOf(mode);
  copy.remove();

  const { paddingLeft, paddingRight } = getComputedStyle(footer);
  return {
    ...full,
    modeIcon,
    chip,
    chipMin: chip - modelWidth + Math.min(modelWidth, LEAST_MODEL),
    available: footer.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight),
  };
}
