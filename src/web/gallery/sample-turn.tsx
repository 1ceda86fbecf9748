/*
 * Draws one transcript turn with fixed thread data and callbacks that do nothing. The context from
 * useItemContext is spread over the user's message and handed whole to the turn's body, so both
 * read the same one.
 */
import { useMemo } from "react";
import { DeliveredMessage } from "../chat/transcript/delivered-message";
import type { ItemContext } from "../chat/transcript/item-list";
import type { TranscriptTurn } from "../chat/transcript/model/model";
import { type ThreadContext, TurnBody } from "../chat/transcript/turn-body";
import { useI18n } from "../i18n/use-i18n";

const THREAD: ThreadContext = { initial: "A" };
const TASK_NAMES: ItemContext["taskNames"] = new Map();
const ignore = () => {};

/**
 * onText runs before every text lookup made through this context. It is a dependency of the memo,
 * so pass a function that stays the same between renders; a new one each time would rebuild the
 * context each time.
 */
export function useItemContext(running: boolean, onText = ignore): ItemContext {
  const { text, formatTime } = useI18n();
  return useMemo(
    () => ({
      running,
      scheduled: false,
      agent: "Ana",
      taskNames: TASK_NAMES,
      text: (key, values) => {
        onText();
        return text(key, values);
      },
      formatTime,
      locked: false,
      answering: null,
      onApprove: ignore,
      onDeny: ignore,
      onInstead: ignore,
    }),
    [running, text, formatTime, onText],
  );
}

interface SampleTurnProps {
  readonly turn: TranscriptTurn;
  readonly items: ItemContext;
}

export function SampleTurn({ turn, items }: SampleTurnProps) {
  return (
    <div className="flex flex-col gap-space-16">
      {turn.user && <DeliveredMessage {...items} message={turn.user} />}
      <TurnBody thread={THREAD} turn={turn} items={items} />
    </div>
  );
}
