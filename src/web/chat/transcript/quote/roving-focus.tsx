import { createContext, type KeyboardEvent, type ReactNode, useState } from "react";
import type { TranscriptScroll } from "../scroll";
import { clampSelection, isBackward } from "./selection";

// Tab stops at one message of a transcript. From there the keyboard leads to the others, and through the text.

interface RovingFocus {
  /** The person turned to this message. */
  readonly activate: (message: HTMLElement) => void;
  readonly register: (message: HTMLElement) => () => void;
  /** Gives the focus to the message so many places further on; false where there is none. */
  readonly move: (message: HTMLElement, delta: 1 | -1) => boolean;
}

const isBefore = (a: Node, b: Node) =>
  (a.compareDocumentPosition(b) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;

export function createRovingFocus(): RovingFocus {
  const messages = new Set<HTMLElement>();
  let current: HTMLElement | null = null;
  let isActivated = false;

  const inOrder = () => [...messages].sort((a, b) => (isBefore(a, b) ? -1 : 1));
  function setCurrent(message: HTMLElement | null) {
    if (current) current.tabIndex = -1;
    current = message;
    if (current) current.tabIndex = 0;
  }

  return {
    activate(message) {
      isActivated = true;
      setCurrent(message);
    },
    register(message) {
      messages.add(message);
      message.tabIndex = -1;
      // Until the person chooses one, the latest message is the nearest.
      if (!current || (!isActivated && isBefore(current, message))) setCurrent(message);
      return () => {
        messages.delete(message);
        if (current === message) {
          isActivated = false;
          setCurrent(inOrder().at(-1) ?? null);
        }
        message.removeAttribute("tabindex");
      };
    },
    move(message, delta) {
      const all = inOrder();
      const next = all[all.indexOf(message) + delta];
      next?.focus();
      return next !== undefined;
    },
  };
}

export const RovingFocusContext = createContext<RovingFocus | null>(null);

/** Makes one tab stop of the messages in here. */
export function RovingFocusProvider({ children }: { readonly children: ReactNode }) {
  const [focus] = useState(createRovingFocus);
  return <RovingFocusContext value={focus}>{children}</RovingFocusContext>;
}

/** Where a key takes the end of the selection, and how far. */
const CARET_KEYS: Readonly<Record<string, readonly [direction: string, by: string]>> = {
  ArrowLeft: ["left", "character"],
  ArrowRight: ["right", "character"],
  ArrowUp: ["backward", "line"],
  ArrowDown: ["forward", "line"],
};

/** Lets the keyboard go from message to message, and select text in one. */
export function handleMessageKeys(
  event: KeyboardEvent<HTMLElement>,
  focus: RovingFocus | null,
  scroll: Pick<TranscriptScroll, "node" | "pauseFollowing"> | null,
): void {
  const { key, currentTarget: message, altKey, shiftKey } = event;
  if (event.target !== message || event.ctrlKey || event.metaKey) return;
  const isVertical = key === "ArrowUp" || key === "ArrowDown";
  if (altKey) {
    if (isVertical && !shiftKey && focus?.move(message, key === "ArrowUp" ? -1 : 1)) event.preventDefault();
    return;
  }
  const step = CARET_KEYS[key];
  const selection = message.ownerDocument.getSelection();
  // Without Shift these two scroll.
  if (!step || !selection || (isVertical && !shiftKey)) return;
  event.preventDefault();
  const ends = clampSelection(message, selection);
  selection.modify(shiftKey ? "extend" : "move", ...step);
  if (!message.contains(selection.focusNode)) selection.setBaseAndExtent(...ends);
  if (shiftKey && scroll?.node) showSelectionEnd(selection, scroll.node, scroll.pauseFollowing);
}

function showSelectionEnd(
  selection: Selection,
  view: HTMLElement,
  pauseFollowing: TranscriptScroll["pauseFollowing"],
): void {
  const lines = [...selection.getRangeAt(0).getClientRects()];
  const filled = lines.filter(({ width }) => width > 0);
  const end = selection.isCollapsed ? lines[0] : filled.at(isBackward(selection) ? 0 : -1);
  if (!end) return;
  const top = view.getBoundingClientRect().top + view.clientTop;
  const bottom = top + view.clientHeight;
  if (end.top < top) {
    pauseFollowing(view);
    view.scrollTop -= top - end.top;
  } else if (end.bottom > bottom) view.scrollTop += end.bottom - bottom;
}
