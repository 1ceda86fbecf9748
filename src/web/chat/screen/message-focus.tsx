import { searchTerms } from "@mivo/shared/values/search-words";
import { type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { type MessageFocus, MessageFocusContext } from "../markdown/search-marks";
import type { TranscriptFocus } from "../transcript/model/focus";

/** How long the message that somebody was led to stands out, in milliseconds. */
const FOCUS_TIME = 2400;

interface TurnFocus {
  /** Null where the turn as a whole was meant. */
  readonly message: MessageFocus | null;
  /** The person has had time to see the message. */
  readonly over: boolean;
}

/** How the turn stands out to which a search or a link led. */
export function useTurnFocus({ focusSeq, focusNavigation, searchQuery = "" }: TranscriptFocus): TurnFocus {
  const ref = useRef<HTMLDivElement>(null);
  const message = useMemo(
    () => (focusSeq === undefined ? null : { seq: focusSeq, terms: searchTerms(searchQuery), ref }),
    [focusSeq, searchQuery],
  );
  const [seen, setSeen] = useState<string>();
  useEffect(() => {
    if (!message) return;
    const timer = setTimeout(() => setSeen(focusNavigation), FOCUS_TIME);
    return () => clearTimeout(timer);
  }, [message, focusNavigation]);
  const over = message !== null && seen === focusNavigation;
  return useMemo(() => ({ message, over }), [message, over]);
}

interface TurnFrameProps {
  /** Null for a turn to which nothing led. */
  readonly focus: TurnFocus | null;
  readonly children: ReactNode;
}

/** Holds a turn, and sets off the one to which a search or a link led. */
export function TurnFrame({ focus, children }: TurnFrameProps) {
  const isFocused = focus !== null && !focus.over;
  const outline =
    "rounded-lg outline-2 outline-focus-ring outline-offset-8 has-data-focused-message:outline-none";
  return (
    <div
      data-focused-turn={isFocused || undefined}
      data-focus-over={focus?.over || undefined}
      className={`flex flex-col gap-space-16 ${isFocused ? outline : ""}`}
    >
      <MessageFocusContext value={focus?.message ?? null}>{children}</MessageFocusContext>
    </div>
  );
}
