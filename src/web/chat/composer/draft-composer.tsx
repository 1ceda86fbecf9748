import { chatDraftKey, useDraftText } from "../../stores/drafts";
import { ComposerInput, type ComposerProps } from "./input";

interface DraftComposerProps {
  readonly composer: Omit<ComposerProps, "value">;
  readonly chatId: string;
  /** What stands there is on its way to the coworker. */
  readonly hidden: boolean;
}

/** The message box of a chat with what stands unsent in it. Only it is drawn again while the person types. */
export function DraftComposer({ composer, chatId, hidden }: DraftComposerProps) {
  const draft = useDraftText(chatDraftKey(chatId));
  return <ComposerInput {...composer} value={hidden ? "" : draft} />;
}
