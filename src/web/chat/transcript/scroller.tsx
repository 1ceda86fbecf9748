import {
  type KeyboardEvent,
  type ReactNode,
  type TouchEvent,
  useCallback,
  useEffect,
  useRef,
  useState,
} from "react";
import { Button } from "../../ui/button";
import { ringRegionByKeyboard } from "../../ui/focus";
import { Icon } from "../../ui/icon";
import { createFollower, type Follower, NO_CHIPS, UNMOUNTED_SCROLL } from "./follower";
import { JumpChipContext, singleTouchY, TranscriptScrollContext, WorkingChipContext } from "./scroll";

interface TranscriptScrollerProps {
  readonly className?: string;
  /** Names the transcript to a screen reader. */
  readonly label: string;
  /** Another value each time the person sends a message. */
  readonly sent: unknown;
  /** What the coworker does while the person reads elsewhere. */
  readonly working?: {
    readonly label: string;
    readonly jumpTitle: string;
    readonly action?: ReactNode;
  };
  readonly jumpLabel: string;
  /** Loads what came before. */
  readonly onReachStart?: (() => void) | undefined;
  readonly children: ReactNode;
}

/** Holds a transcript and keeps its end in view, until the person scrolls away from it. */
export function TranscriptScroller(props: TranscriptScrollerProps) {
  const { className = "", label, sent, working, jumpLabel, onReachStart, children } = props;
  const [follower, setFollower] = useState<Follower | null>(null);
  const [chips, setChips] = useState(NO_CHIPS);
  const [chip, setChip] = useState<HTMLElement | null>(null);
  const reachStart = useRef(onReachStart);
  const touchY = useRef<number | null>(null);
  const lastSent = useRef(sent);

  const attach = useCallback((node: HTMLElement | null) => {
    if (!node) return;
    const next = createFollower(node, setChips, () => {
      reachStart.current?.();
      return reachStart.current !== undefined;
    });
    setFollower(next);
    return next.observe();
  }, []);
  useEffect(() => {
    reachStart.current = onReachStart;
  }, [onReachStart]);
  useEffect(() => {
    if (Object.is(lastSent.current, sent)) return;
    lastSent.current = sent;
    follower?.glideToEnd();
  }, [sent, follower]);

  const showsWorking = working !== undefined && chips.away;
  useEffect(() => {
    if (showsWorking) follower?.scroll.changed();
  }, [showsWorking, follower]);

  const handleKey = (event: KeyboardEvent) => {
    if (!event.defaultPrevented && isTranscriptTopKey(event)) follower?.movedUp();
    else follower?.interacted();
    const end = event.defaultPrevented ? null : transcriptEndOf(event);
    if (!end) return;
    // The browser would go to where an end is taken to be before the turns there have been drawn.
    event.preventDefault();
    if (end === "End") follower?.glideToEnd();
    else follower?.goToStart();
  };
  const handleTouch = ({ nativeEvent }: TouchEvent) => {
    const before = touchY.current;
    touchY.current = singleTouchY(nativeEvent);
    if (before !== null && touchY.current !== null && touchY.current > before) follower?.movedUp();
  };

  return (
    <div className="group/transcript relative flex min-h-0 min-w-0 flex-1 flex-col">
      <section
        ref={attach}
        aria-label={label}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: keys scroll only what has the focus.
        tabIndex={0}
        className={`min-h-0 flex-1 overflow-y-auto focus-visible:-outline-offset-2 ${className}`}
        onFocus={ringRegionByKeyboard}
        onScroll={follower?.scrolled}
        onScrollEnd={follower?.scrollEnded}
        onWheel={({ deltaY, ctrlKey }) => {
          if (deltaY < 0 && !ctrlKey) follower?.movedUp();
        }}
        onKeyDown={handleKey}
        onTouchStart={({ nativeEvent }) => {
          touchY.current = singleTouchY(nativeEvent);
        }}
        onTouchMove={handleTouch}
        onClickCapture={follower?.interacted}
      >
        <TranscriptScrollContext value={follower?.scroll ?? UNMOUNTED_SCROLL}>
          <JumpChipContext value={chip}>
            <WorkingChipContext value={showsWorking}>{children}</WorkingChipContext>
          </JumpChipContext>
        </TranscriptScrollContext>
      </section>
      {(chips.newMessages || showsWorking) && (
        <div className="pointer-events-none absolute inset-x-space-16 bottom-space-12 flex justify-center">
          <div ref={setChip} className="pointer-events-auto flex min-w-0 items-center gap-space-8">
            <Button
              variant="floating"
              size="sm"
              track="chat.newMessages"
              availableReadOnly
              title={showsWorking ? working.jumpTitle : undefined}
              onClick={follower?.glideToEnd}
              className="min-w-0 shrink! rounded-full!"
            >
              <Icon name="chevron-down" size={14} />
              <span className="truncate leading-[normal]">{showsWorking ? working.label : jumpLabel}</span>
            </Button>
            {showsWorking && <div className="rounded-md bg-overlay shadow-overlay">{working.action}</div>}
          </div>
        </div>
      )}
    </div>
  );
}

const OWN_KEYS =
  "input, textarea, select, [contenteditable]:not([contenteditable='false' i]), [role=listbox], [role=menu], [role=slider], [role=combobox]";

/** The end of the transcript that a key press leads to. */
function transcriptEndOf({ key, shiftKey, altKey, target }: KeyboardEvent): "Home" | "End" | null {
  if (shiftKey || altKey || !(target instanceof Element) || target.closest(OWN_KEYS)) return null;
  return key === "Home" || key === "End" ? key : null;
}

/** Whether a key press moves the transcript towards its beginning. */
export function isTranscriptTopKey({
  key,
  shiftKey,
  target,
}: Pick<KeyboardEvent, "key" | "shiftKey" | "target">): boolean {
  if (!(target instanceof Element) || target.closest(OWN_KEYS)) return false;
  if (key === " ") return shiftKey && !target.closest("button, [role=button]");
  return key === "ArrowUp" || key === "PageUp" || key === "Home";
}
