import type { Virtualizer } from "@tanstack/react-virtual";

/** For a virtual list's `observeElementRect`: while the list is hidden, it keeps the size that it had. */
export function observeVisibleRect<Item extends Element>(
  { scrollElement }: Virtualizer<HTMLElement, Item>,
  report: (rect: { width: number; height: number }) => void,
) {
  if (!scrollElement) return;
  const measure = () => {
    const { offsetWidth: width, offsetHeight: height } = scrollElement;
    if (height > 0) report({ width, height });
  };
  measure();
  const observer = new ResizeObserver(measure);
  observer.observe(scrollElement);
  return () => observer.disconnect();
}
