import { useDraftText } from "../../stores/drafts";
import { useAttachmentPicker } from "../attachments/attach";
import type { DraftActions } from "../open/draft-actions";
import { CallableInput } from "./callable-input";
import type { ComposerProps } from "./input";
import type { CalledChat } from "./phone-call/start";
import { ThreadComposerSlot, type ThreadPlace } from "./thread-composer";

interface DraftComposerProps {
  readonly composer: Omit<ComposerProps, "value" | "draftId">;
  readonly draft: DraftActions;
  /** Whom the person can call where the page is on their phone. */
  readonly called?: CalledChat | undefined;
  /** The thread in which the person can name others. */
  readonly thread?: ThreadPlace | null | undefined;
}

/** The message box with what stands unsent in it. Only it is drawn again while the person types. */
export function DraftComposer({ composer, draft, thread, called }: DraftComposerProps) {
  const value = useDraftText(draft.id);
  const withFiles = { ...composer, draftId: draft.id, attach: useAttachmentPicker(draft.id) };
  if (thread)
    return (
      <ThreadComposerSlot {...thread} draft={draft} composer={withFiles} value={value} called={called} />
    );
  return <CallableInput {...withFiles} value={value} onChange={draft.set} called={called} />;
}
