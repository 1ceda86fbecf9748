/** Brings an element into view with the least scrolling, and leaves alone whatever its scrolling box stands in. */
export function scrollIntoViewNearest(element: Element | null): void {
  const options: ScrollIntoViewOptions & { readonly container: "nearest" } = {
    block: "nearest",
    inline: "nearest",
    container: "nearest",
  };
  element?.scrollIntoView(options);
}
