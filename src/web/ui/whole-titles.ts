/** Whether part of what stands in an element is cut off, by the element itself or by what is around or in it. */
function isCut(element: HTMLElement): boolean {
  const boxes = [element.parentElement, element, ...element.querySelectorAll("*")];
  return boxes.some(
    (box) =>
      box && (box.scrollWidth > box.clientWidth || box.scrollHeight > box.clientHeight + 1) && hides(box),
  );
}

const hides = (box: Element): boolean => getComputedStyle(box).overflow !== "visible";

const saysAll = (element: HTMLElement, title: string): boolean =>
  element.textContent.replace(/\s+/g, " ").includes(title.replace(/\s+/g, " ").trim()) && !isCut(element);

/**
 * Names that may be too long for their place have a title, which shows them whole when they are pointed at. Where a name
 * can be read as it stands, its title would only cover what is below: it is gone for as long as the pointer is there.
 */
export function hideNeedlessTitles(page: Document): void {
  let hidden: { readonly element: HTMLElement; readonly title: string } | null = null;
  page.addEventListener("pointerover", ({ target }) => {
    const pointed = target instanceof Element ? target : null;
    if (hidden?.element.contains(pointed)) return;
    if (hidden && !hidden.element.title) hidden.element.title = hidden.title;
    hidden = null;
    const element = pointed?.closest<HTMLElement>("[title]");
    if (!element?.title || !saysAll(element, element.title)) return;
    hidden = { element, title: element.title };
    element.removeAttribute("title");
  });
}
