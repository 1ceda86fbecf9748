import { joinTexts, textBehind } from "../../stores/draft";
import { useDraftText } from "../../stores/drafts";
import { ComposerInput, type ComposerProps } from "./input";

interface DraftComposerProps {
  readonly composer: Omit<ComposerProps, "value">;
  readonly draftId: string;
  /** The text that is on its way to the coworker. */
  readonly sending: string | null;
}

/**
 * The message box with what stands unsent in it. Only it is drawn again while the person types. Until a message has
 * arrived the draft keeps it, unseen, in front of what the person goes on to write.
 */
export function DraftComposer({ composer, draftId, sending }: DraftComposerProps) {
  const draft = useDraftText(draftId);
  const typed = sending === null ? null : textBehind(draft, (part) => part === sending);
  if (sending === null || typed === null) return <ComposerInput {...composer} value={draft} />;
  const onChange = (text: string) => composer.onChange(joinTexts(sending, text));
  return <ComposerInput {...composer} value={typed} onChange={onChange} />;
}
