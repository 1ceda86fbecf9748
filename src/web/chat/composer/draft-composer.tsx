import { joinTexts, textBehind } from "../../stores/draft";
import { useDraftText } from "../../stores/drafts";
import { useAttachmentPicker } from "../attachments/attach";
import type { DraftActions } from "../open/draft-actions";
import { CallableInput } from "./callable-input";
import type { ComposerProps } from "./input";
import type { CalledChat } from "./phone-call/start";
import { ThreadComposerSlot, type ThreadPlace } from "./thread-composer";

interface DraftComposerProps {
  readonly composer: Omit<ComposerProps, "value">;
  readonly draft: DraftActions;
  /** The text that is on its way to the coworker. */
  readonly sending: string | null;
  /** Whom the person can call where the page is on their phone. */
  readonly called?: CalledChat | undefined;
  /** The thread in which the person can name others. */
  readonly thread?: ThreadPlace | null | undefined;
}

/**
 * The message box with what stands unsent in it. Only it is drawn again while the person types. Until a message has
 * arrived the draft keeps it, unseen, in front of what the person goes on to write.
 */
export function DraftComposer({ composer, draft, sending, thread, called }: DraftComposerProps) {
  const whole = useDraftText(draft.id);
  const typed = sending === null ? null : textBehind(whole, (part) => part === sending);
  const value = typed ?? whole;
  const unseen = typed === null || sending === null ? "" : sending;
  const withFiles = { ...composer, attach: useAttachmentPicker(draft.id) };
  if (thread)
    return (
      <ThreadComposerSlot
        {...thread}
        draft={draft}
        composer={withFiles}
        value={value}
        sending={unseen}
        called={called}
      />
    );
  const onChange = (text: string) => draft.set(joinTexts(unseen, text));
  return <CallableInput {...withFiles} value={value} onChange={onChange} called={called} />;
}
