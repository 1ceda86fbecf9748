/** Hears of the focus that comes to this document or leaves it. Each frame has to: the page loses it only once. */
export function followFocus(onMoved: () => void): void {
  for (const event of ["focus", "blur"]) addEventListener(event, ({ isTrusted }) => isTrusted && onMoved());
}
