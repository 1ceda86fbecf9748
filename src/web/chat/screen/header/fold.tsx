import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { useCompactHeader } from "../../../ui/page-chrome";

/** What stands beside a chat's title; each is marked with its name. */
type HeaderItem = "avatar" | "details" | "menu" | "tasks";

/** Less of a title says nothing. */
const TITLE_MIN_WIDTH = 80;
const ITEM_GAP = 12;

/** Whether the avatars have to make room for the title. `available` is the header's width without its padding. */
export function headerFold(available: number, widths: Readonly<Record<HeaderItem, number>>): boolean {
  const taken = Object.values(widths)
    .filter((width) => width > 0)
    .reduce((sum, width) => sum + width + ITEM_GAP, TITLE_MIN_WIDTH);
  return available > 0 && taken > available;
}

function isFoldNeeded(header: HTMLElement): boolean {
  const { paddingLeft, paddingRight } = getComputedStyle(header);
  const padding = Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight);
  const widthOf = (item: HeaderItem) =>
    header.querySelector<HTMLElement>(`[data-header-item="${item}"]`)?.offsetWidth ?? 0;
  return headerFold(header.clientWidth - padding, {
    avatar: widthOf("avatar"),
    details: widthOf("details"),
    menu: widthOf("menu"),
    tasks: widthOf("tasks"),
  });
}

interface FoldingAvatarsProps {
  readonly children: ReactNode;
}

/** Shows the avatars of those who take part, for as long as the header has room for them. A phone's bar has none. */
export const FoldingAvatars = (props: FoldingAvatarsProps) =>
  useCompactHeader() ? null : <AvatarsInHeader {...props} />;

function AvatarsInHeader({ children }: FoldingAvatarsProps) {
  const avatars = useRef<HTMLSpanElement>(null);
  const [isFolded, setIsFolded] = useState(false);
  useLayoutEffect(() => {
    const header = avatars.current?.closest("header");
    if (!header) return;
    const observer = new ResizeObserver(() => setIsFolded(isFoldNeeded(header)));
    // The buttons stand in one box, which grows with each that joins them.
    for (const element of [header, ...header.children]) observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <span
      ref={avatars}
      data-header-item="avatar"
      aria-hidden={isFolded || undefined}
      // It stays there to be measured.
      className={`flex shrink-0 ${isFolded ? "invisible absolute" : ""}`}
    >
      {children}
    </span>
  );
}
