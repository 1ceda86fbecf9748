import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useSyncExternalStore } from "react";
import { useStore } from "../hooks/use-store";

const NARROW_WINDOW_QUERY = "(max-width: 900px)";
const narrowQuery = () => (typeof matchMedia === "function" ? matchMedia(NARROW_WINDOW_QUERY) : undefined);

export const isNarrowWindow = (): boolean => narrowQuery()?.matches ?? false;

export function onNarrowWindowChange(listener: () => void): () => void {
  const query = narrowQuery();
  query?.addEventListener("change", listener);
  return () => query?.removeEventListener("change", listener);
}

/** Whether the window has room for the page only, with no panels beside it. */
export const useNarrowWindow = (): boolean => useSyncExternalStore(onNarrowWindowChange, isNarrowWindow);

function onWindowResize(listener: () => void): () => void {
  window.addEventListener("resize", listener);
  return () => window.removeEventListener("resize", listener);
}

export const useWindowWidth = (): number => useSyncExternalStore(onWindowResize, () => window.innerWidth);

/** How much of the window a panel beside the page takes; 0 while none does. */
const dockedPanelWidth = createExternalStore(0);

export function setDockedPanelWidth(width: number): void {
  if (width !== dockedPanelWidth.getSnapshot()) dockedPanelWidth.set(width);
}

export const useDockedPanelWidth = (): number => useStore(dockedPanelWidth);

/** Whether the panel leaves the page less than half of the window. */
export function useWidePanel(): boolean {
  const panel = useDockedPanelWidth();
  return panel > useWindowWidth() / 2;
}
