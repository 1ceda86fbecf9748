import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";

/** So many lines come and go together. */
const LINES_TOGETHER = 40;
/** So many fill any screen: they are there at once. */
const FIRST_LINES = 80;
/** What is that close to the view, in pixels, is drawn, so that nobody scrolls into a gap. */
const AHEAD = 1500;
/** About as high is a line, in pixels, until one was drawn. */
const LINE_HEIGHT = 56;

interface NearRowsProps<Line> {
  readonly lines: readonly Line[];
  readonly draw: (line: Line) => ReactNode;
  /** The name of the list that they are; null for the rows of a table. */
  readonly list: string | null;
  /** How many lines other lists have above them. */
  readonly above?: number;
}

/** The rows of a list of thousands: those near the view are drawn, and the others take the room that they need. */
export function NearRows<Line>({ lines, draw, list, above = 0 }: NearRowsProps<Line>) {
  const first = useRef<HTMLDivElement>(null);
  const [lineHeight, setLineHeight] = useState(LINE_HEIGHT);
  const together = Math.min(lines.length, LINES_TOGETHER);
  useLayoutEffect(() => {
    if (first.current && together > 0) setLineHeight(first.current.offsetHeight / together);
  }, [together]);
  const starts = Array.from(
    { length: Math.ceil(lines.length / LINES_TOGETHER) },
    (_, index) => index * LINES_TOGETHER,
  );
  return starts.map((start) => {
    const own = lines.slice(start, start + LINES_TOGETHER);
    return (
      <RowsTogether
        key={start}
        place={start === 0 ? first : undefined}
        startsNear={above + start < FIRST_LINES}
        count={own.length}
        lineHeight={lineHeight}
        list={list}
      >
        {() => own.map(draw)}
      </RowsTogether>
    );
  });
}

interface RowsTogetherProps extends Pick<NearRowsProps<never>, "list"> {
  readonly place: RefObject<HTMLDivElement | null> | undefined;
  readonly startsNear: boolean;
  readonly count: number;
  readonly lineHeight: number;
  readonly children: () => ReactNode;
}

function RowsTogether({ place, startsNear, count, lineHeight, list, children }: RowsTogetherProps) {
  const own = useRef<HTMLDivElement>(null);
  const box = place ?? own;
  const [isNear, setNear] = useState(startsNear);
  /** As high was a line of these when they were last drawn. */
  const [ownHeight, setOwnHeight] = useState<number | null>(null);
  useEffect(() => {
    const element = box.current;
    if (!element) return;
    const observer = new IntersectionObserver(
      (entries) => {
        // The keyboard goes on from where it is, also once that is out of sight.
        const isNearNow = entries.at(-1)?.isIntersecting === true || element.contains(document.activeElement);
        if (!isNearNow && element.childElementCount > 0)
          setOwnHeight(element.offsetHeight / element.childElementCount);
        setNear(isNearNow);
      },
      { root: scrollerOf(element), rootMargin: `${AHEAD}px 0px` },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [box]);
  const kind = list === null ? { role: "rowgroup" } : { role: "list", "aria-label": list };
  return (
    <div
      ref={box}
      {...kind}
      className={`border-subtle not-first:border-t ${list === null ? "" : "divide-y divide-subtle"}`}
      style={isNear ? undefined : { height: count * (ownHeight ?? lineHeight) }}
    >
      {isNear && children()}
    </div>
  );
}

/** What an element scrolls in; null where that is the page itself. */
function scrollerOf(element: Element): Element | null {
  for (let box = element.parentElement; box; box = box.parentElement)
    if (/auto|scroll/.test(getComputedStyle(box).overflowY)) return box;
  return null;
}
