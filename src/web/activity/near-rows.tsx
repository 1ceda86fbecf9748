import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";

/** So many lines come and go together. */
const LINES_TOGETHER = 40;
/** So many fill any screen: they are there at once. */
const FIRST_LINES = 80;
/** What is that close to the view, in pixels, is drawn, so that nobody scrolls into a gap. */
const AHEAD = 1500;

interface NearRowsProps<Line> {
  readonly lines: readonly Line[];
  /** What scrolls. */
  readonly region: RefObject<HTMLElement | null>;
  readonly draw: (line: Line) => ReactNode;
}

/** The rows of a list of thousands: those near the view are drawn, and the others take the room that they need. */
export function NearRows<Line>({ lines, region, draw }: NearRowsProps<Line>) {
  const first = useRef<HTMLDivElement>(null);
  const [lineHeight, setLineHeight] = useState(0);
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
        region={region}
        startsNear={start < FIRST_LINES}
        estimate={own.length * lineHeight}
      >
        {() => own.map(draw)}
      </RowsTogether>
    );
  });
}

interface RowsTogetherProps extends Pick<NearRowsProps<never>, "region"> {
  readonly place?: RefObject<HTMLDivElement | null> | undefined;
  readonly startsNear: boolean;
  /** About how high they are, in pixels. */
  readonly estimate: number;
  readonly children: () => ReactNode;
}

function RowsTogether({ place, region, startsNear, estimate, children }: RowsTogetherProps) {
  const own = useRef<HTMLDivElement>(null);
  const box = place ?? own;
  const [isNear, setNear] = useState(startsNear);
  useEffect(() => {
    const element = box.current;
    if (!element) return;
    const observer = new IntersectionObserver(
      (entries) => {
        // The keyboard goes on from where it is, also once that is out of sight.
        const isNearNow = entries.at(-1)?.isIntersecting === true || element.contains(document.activeElement);
        setNear(isNearNow);
      },
      { root: region.current, rootMargin: `${AHEAD}px 0px` },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [box, region]);
  return (
    // biome-ignore lint/a11y/useSemanticElements: the table around it is none of the browser's.
    <div
      ref={box}
      role="rowgroup"
      className="border-subtle not-first:border-t"
      style={isNear ? undefined : { height: estimate }}
    >
      {isNear && children()}
    </div>
  );
}
