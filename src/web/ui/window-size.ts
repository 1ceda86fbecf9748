import { useSyncExternalStore } from "react";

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

export function onWindowResize(listener: () => void): () => void {
  window.addEventListener("resize", listener);
  return () => window.removeEventListener("resize", listener);
}

export const useWindowWidth = (): number => useSyncExternalStore(onWindowResize, () => window.innerWidth);
