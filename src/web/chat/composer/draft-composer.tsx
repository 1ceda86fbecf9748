import { joinTexts, textBehind } from "../../stores/draft";
import { useDraftText } from "../../stores/drafts";
import type { DraftActions } from "../open/draft-actions";
import { ComposerInput, type ComposerProps } from "./input";
import { ThreadComposerSlot } from "./thread-composer";

interface DraftComposerProps {
  readonly composer: Omit<ComposerProps, "value">;
  readonly draft: DraftActions;
  /** The text that is on its way to the coworker. */
  readonly sending: string | null;
  /** The thread in which several coworkers read along. */
  readonly threadId?: string | null | undefined;
}

/**
 * The message box with what stands unsent in it. Only it is drawn again while the person types. Until a message has
 * arrived the draft keeps it, unseen, in front of what the person goes on to write.
 */
export function DraftComposer({ composer, draft, sending, threadId }: DraftComposerProps) {
  const whole = useDraftText(draft.id);
  const typed = sending === null ? null : textBehind(whole, (part) => part === sending);
  const value = typed ?? whole;
  const unseen = typed === null || sending === null ? "" : sending;
  if (threadId)
    return (
      <ThreadComposerSlot
        threadId={threadId}
        draft={draft}
        composer={composer}
        value={value}
        sending={unseen}
      />
    );
  const onChange = (text: string) => draft.set(joinTexts(unseen, text));
  return <ComposerInput {...composer} value={value} onChange={onChange} />;
}
