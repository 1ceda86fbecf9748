import { createSignal } from "@mivo/shared/stores/signal";
import type { HostPage } from "../host";

/** The steps in which the page is enlarged. */
export const ZOOM_FACTORS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2] as const;

export type ZoomAction = "reset" | "in" | "out";

/** The nearest step; 1 for what is no number. */
export function snapZoom(value: unknown): number {
  if (typeof value !== "number" || !Number.isFinite(value)) return 1;
  return ZOOM_FACTORS.reduce<number>(
    (nearest, factor) => (Math.abs(factor - value) < Math.abs(nearest - value) ? factor : nearest),
    1,
  );
}

export function stepZoom(factor: number, action: ZoomAction): number {
  if (action === "reset") return 1;
  const current = snapZoom(factor);
  const next =
    action === "in"
      ? ZOOM_FACTORS.find((step) => step > current)
      : ZOOM_FACTORS.findLast((step) => step < current);
  return next ?? current;
}

export interface Zoom {
  factor(): number;
  set(value: unknown): void;
  apply(action: ZoomAction): void;
  onChange(listener: () => void): () => void;
}

export function createZoom(page: Pick<HostPage, "on" | "setZoomFactor">): Zoom {
  const changed = createSignal();
  let factor = 1;
  const set = (value: unknown) => {
    factor = snapZoom(value);
    page.setZoomFactor(factor);
    changed.emit();
  };
  // A new document starts at its own size.
  page.on("did-finish-load", () => page.setZoomFactor(factor));
  return {
    factor: () => factor,
    set,
    apply: (action) => set(stepZoom(factor, action)),
    onChange: changed.subscribe,
  };
}
