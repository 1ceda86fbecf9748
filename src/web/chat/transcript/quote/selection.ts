// What the person has selected of a message, with the pointer or by keyboard.

/** Marks what stands beside a message to quote from it. A selection that runs on into it is still the message's. */
export const QUOTE_ACTION_ATTRIBUTE = "data-reply-quote-action";

/** The selected part of the message; null where nothing of it is selected, or something behind it too. */
export function quotableRange(message: Element, selection: Selection | null): Range | null {
  if (selection?.rangeCount !== 1) return null;
  const range = selection.getRangeAt(0);
  if (!message.contains(range.startContainer)) return null;
  if (message.contains(range.endContainer)) return range;
  const next = message.nextElementSibling;
  const behind = range.cloneRange();
  behind.setStartAfter(next?.hasAttribute(QUOTE_ACTION_ATTRIBUTE) ? next : message);
  if (behind.toString() !== "") return null;
  const own = range.cloneRange();
  own.setEnd(message, message.childNodes.length);
  return own;
}

/** Where a selection began, and where it would grow. */
type SelectionEnds = readonly [anchor: Node, anchorOffset: number, focus: Node, focusOffset: number];

/** Takes everything out of the selection that is not the message's. */
export function clampSelection(message: Element, selection: Selection): SelectionEnds {
  const ends = endsWithin(message, selection);
  selection.setBaseAndExtent(...ends);
  return ends;
}

function endsWithin(message: Element, selection: Selection): SelectionEnds {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  if (anchorNode && focusNode && message.contains(anchorNode) && message.contains(focusNode))
    return [anchorNode, anchorOffset, focusNode, focusOffset];
  const range = quotableRange(message, selection);
  if (!range) return [message, 0, message, 0];
  const { startContainer, startOffset, endContainer, endOffset } = range;
  return isBackward(selection)
    ? [endContainer, endOffset, startContainer, startOffset]
    : [startContainer, startOffset, endContainer, endOffset];
}

/** Whether the selection grows at its beginning. */
export function isBackward(selection: Selection): boolean {
  if (selection.isCollapsed || selection.rangeCount === 0) return false;
  const { startContainer, startOffset } = selection.getRangeAt(0);
  return selection.focusNode === startContainer && selection.focusOffset === startOffset;
}

type SelectionListener = (selection: Selection | null) => void;

interface SelectionWatcher {
  /** Calls the listener at once, too. It gets null while the person still selects with the pointer. */
  readonly subscribe: (listener: SelectionListener) => () => void;
}

/** Follows what is selected in the document while somebody wants to know. */
export function createSelectionWatcher(page: Document): SelectionWatcher {
  const listeners = new Set<SelectionListener>();
  let pointer: number | null = null;
  let watching = new AbortController();

  const current = () => (pointer === null ? page.getSelection() : null);
  const tell = () => {
    const selection = current();
    for (const listener of [...listeners]) listener(selection);
  };
  const release = () => {
    if (pointer === null) return;
    pointer = null;
    tell();
  };
  const releasePointer = ({ pointerId }: PointerEvent) => {
    if (pointerId === pointer) release();
  };

  function watch() {
    watching = new AbortController();
    const options = { capture: true, signal: watching.signal };
    const press = ({ button, pointerId, target }: PointerEvent) => {
      const isAction = target instanceof Element && target.closest(`[${QUOTE_ACTION_ATTRIBUTE}]`);
      if (button !== 0 || pointer !== null || isAction) return;
      pointer = pointerId;
      tell();
    };
    page.addEventListener("selectionchange", () => pointer === null && tell(), options);
    page.addEventListener("pointerdown", press, options);
    page.addEventListener("pointerup", releasePointer, options);
    page.addEventListener("pointercancel", releasePointer, options);
    // The window's own only: each element's passes through here too on its way down.
    page.defaultView?.addEventListener("blur", release, { signal: watching.signal });
  }

  return {
    subscribe(listener) {
      if (listeners.size === 0) watch();
      listeners.add(listener);
      listener(current());
      return () => {
        listeners.delete(listener);
        if (listeners.size > 0) return;
        watching.abort();
        pointer = null;
      };
    },
  };
}

let watcher: SelectionWatcher | null = null;

/** Tells whether something of the message is selected that can be quoted. */
export function watchQuotableSelection(
  message: Element,
  setHasSelection: (hasSelection: boolean) => void,
): () => void {
  watcher ??= createSelectionWatcher(document);
  return watcher.subscribe((selection) =>
    setHasSelection(/\S/.test(quotableRange(message, selection)?.toString() ?? "")),
  );
}
