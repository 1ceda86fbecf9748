import { scrollIntoViewNearest } from "../../ui/scroll";
import {
  distanceFromBottom,
  isNearBottom,
  lastTranscriptElement,
  scrollToBottom,
  type TranscriptScroll,
} from "./scroll";

/** What floats above the transcript's end. */
interface TranscriptChips {
  /** Something arrived that the person has not seen. */
  readonly newMessages: boolean;
  /** The person reads elsewhere. */
  readonly away: boolean;
}

export const NO_CHIPS: TranscriptChips = { newMessages: false, away: false };

/** Stands in until the scrolling element is there. */
export const UNMOUNTED_SCROLL: TranscriptScroll = {
  node: null,
  following: true,
  atStart: false,
  pauseFollowing: () => {},
  changed: () => {},
  resized: () => {},
  openAtEnd: () => {},
  answered: () => {},
  cameUp: () => {},
};

/** A virtual list says by itself when it changed. */
const REPORTS_ITSELF = "[data-virtual-turns]";

/** Keeps a transcript at its end while the person is there, and leaves it alone once they scroll away. */
export function createFollower(
  node: HTMLElement,
  show: (chips: TranscriptChips) => void,
  onReachStart: () => boolean,
) {
  let chips = NO_CHIPS;
  // After the person scrolled up by themselves only the very end counts as the end.
  let isPaused = false;
  let isGliding = false;
  let isInteracting = false;
  let awaitsRequest = false;
  let lastTop = 0;
  let seen = contentOf(node);
  let seenSize = sizeOf(node);

  const isAtBottom = () => (isPaused ? distanceFromBottom(node) <= 1 : isNearBottom(node));

  function setChips(next: Partial<TranscriptChips>) {
    const merged = { ...chips, ...next };
    if (merged.newMessages === chips.newMessages && merged.away === chips.away) return;
    chips = merged;
    show(chips);
  }

  /** What arrived may be in view already, as in a short chat that was opened at one of its messages. */
  function tellOfNews() {
    if (distanceFromBottom(node) > 1) setChips({ newMessages: true });
  }

  function jump() {
    isGliding = false;
    scrollToBottom(node, true);
    seenSize = sizeOf(node);
  }

  function follow() {
    scroll.following = true;
    isPaused = false;
  }

  function settle() {
    isGliding = false;
    const atBottom = isAtBottom();
    scroll.following = atBottom;
    if (atBottom) isPaused = false;
    return atBottom;
  }

  function reachStart() {
    if (!onReachStart()) return;
    scroll.following = false;
    isPaused = true;
  }

  const scroll: TranscriptScroll = {
    node,
    following: true,
    atStart: false,
    pauseFollowing(element) {
      awaitsRequest = false;
      if (element.scrollTop <= 0) return;
      scroll.following = false;
      isPaused = true;
      isGliding = false;
    },
    changed(announce = true) {
      if (scroll.following) jump();
      else if (announce && !isInteracting) tellOfNews();
    },
    resized() {
      // Where nothing changed its size, the person may be on their way up.
      const size = sizeOf(node);
      if (!scroll.following || size === seenSize) return;
      jump();
    },
    openAtEnd() {
      follow();
      setChips(NO_CHIPS);
      jump();
    },
    answered() {
      awaitsRequest = true;
    },
    cameUp(request) {
      if (awaitsRequest && !scroll.following) scrollIntoViewNearest(request);
      awaitsRequest = false;
    },
  };

  return {
    scroll,

    scrolled() {
      const reachedTop = node.scrollTop <= 0 && lastTop > 0;
      lastTop = node.scrollTop;
      if (lastTop > 0) scroll.atStart = false;
      if (isGliding && !isAtBottom()) return;
      // The browser moved the view by itself, as it does when the person zooms.
      if (scroll.following && sizeOf(node) !== seenSize) return jump();
      const atBottom = settle();
      setChips({ away: !atBottom, ...(atBottom && { newMessages: false }) });
      if (reachedTop) reachStart();
    },

    scrollEnded: () => setChips({ away: !settle() }),

    /** The person wants to see what came before. */
    movedUp() {
      scroll.pauseFollowing(node);
      if (node.scrollTop <= 0) reachStart();
    },

    /** What changes within this moment is the person's own doing. */
    interacted() {
      isInteracting = true;
      setTimeout(() => {
        isInteracting = false;
      });
    },

    /** Goes to the beginning, also of what is still to be loaded. */
    goToStart() {
      scroll.atStart = true;
      node.scrollTo({ top: 0, behavior: "instant" });
    },

    /** Goes to the end and stays there. */
    glideToEnd() {
      follow();
      setChips({ newMessages: false });
      isGliding = scrollToBottom(node, false);
      if (!isGliding) setChips({ away: false });
    },

    /** Follows what changes around the virtual list, and the size of the view. */
    observe(): () => void {
      const contentObserver = new MutationObserver((mutations) => {
        const own = mutations.filter(({ target }) => !elementOf(target)?.closest(REPORTS_ITSELF));
        if (own.length === 0) return;
        const before = seen;
        seen = contentOf(node);
        if (scroll.following) return jump();
        if (isInteracting) return;
        const { last, height } = seen;
        const arrived = last !== before.last && height >= before.height;
        const grew = height > before.height && own.some(({ target }) => last?.contains(target));
        if (arrived || grew) tellOfNews();
      });
      const sizeObserver = new ResizeObserver(scroll.resized);
      contentObserver.observe(node, { subtree: true, childList: true, characterData: true });
      sizeObserver.observe(node);
      if (scroll.following) jump();
      return () => {
        contentObserver.disconnect();
        sizeObserver.disconnect();
      };
    },
  };
}

export type Follower = ReturnType<typeof createFollower>;

const contentOf = (node: HTMLElement) => ({ last: lastTranscriptElement(node), height: node.scrollHeight });
const sizeOf = ({ scrollHeight, clientHeight }: HTMLElement) => `${scrollHeight} ${clientHeight}`;
const elementOf = (node: Node) => (node instanceof Element ? node : node.parentElement);
