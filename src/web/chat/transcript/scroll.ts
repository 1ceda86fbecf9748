import { createContext, useContext, useEffect, useRef } from "react";
import { prefersReducedMotion } from "../../device/motion";

/** A transcript counts as read to its end when no more than this many pixels are left. */
export const FOLLOW_DISTANCE = 80;

/** Marks rows that say how things stand: they are no news. */
export const STATUS_ROW = { "data-transcript-status": "" } as const;

type Scrolled = Pick<HTMLElement, "scrollHeight" | "scrollTop" | "clientHeight">;

export const distanceFromBottom = ({ scrollHeight, scrollTop, clientHeight }: Scrolled): number =>
  scrollHeight - scrollTop - clientHeight;

export const isNearBottom = (element: Scrolled): boolean => distanceFromBottom(element) <= FOLLOW_DISTANCE;

/** Tells whether it started to scroll smoothly; scroll events on the way then say nothing about the person. */
export function scrollToBottom(element: HTMLElement | null, instant: boolean): boolean {
  if (!element) return false;
  const smooth = !instant && distanceFromBottom(element) > 1 && !prefersReducedMotion();
  element.scrollTo({ top: element.scrollHeight, behavior: smooth ? "smooth" : "instant" });
  return smooth;
}

/** Where the one finger on the screen is; null for none or several. */
export const singleTouchY = ({ touches }: Pick<TouchEvent, "touches">): number | null =>
  touches.length === 1 ? (touches[0]?.clientY ?? null) : null;

/** The last thing in the transcript that is not a status row. */
export function lastTranscriptElement(content: Element): Element | null {
  let last = content.lastElementChild;
  while (last?.hasAttribute("data-transcript-status")) last = last.previousElementSibling;
  return last;
}

/** What a transcript's scroller shares with what it holds. */
export interface TranscriptScroll {
  /** The scrolling element, once there is one. */
  readonly node: HTMLElement | null;
  /** The view stays at the end while more arrives. */
  following: boolean;
  /** The person went to the beginning and is still there: what came before that belongs in view, too. */
  atStart: boolean;
  /** The person moved towards the beginning. */
  readonly pauseFollowing: (element: Element) => void;
  /** Something arrived; `announce` offers the way there to a person who reads elsewhere. */
  readonly changed: (announce?: boolean) => void;
  /** What stands there took another size. */
  readonly resized: () => void;
  readonly openAtEnd: () => void;
  /** The person answered one of several requests, and the next one comes up. */
  readonly answered: () => void;
  /** Brings such a request into view, unless the person has gone elsewhere. */
  readonly cameUp: (request: Element | null) => void;
}

export const TranscriptScrollContext = createContext<TranscriptScroll | null>(null);
/** The chip that floats above the transcript's end. */
export const JumpChipContext = createContext<HTMLElement | null>(null);
/** Whether that chip says what the coworker does, and offers to stop it. */
export const WorkingChipContext = createContext(false);

/** Tells the scroller each time the value changes. */
export function useTranscriptChange(value: unknown): void {
  const scroll = useContext(TranscriptScrollContext);
  const known = useRef(value);
  useEffect(() => {
    if (Object.is(known.current, value)) return;
    known.current = value;
    scroll?.changed();
  }, [value, scroll]);
}
