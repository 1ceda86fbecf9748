import { useDraftText } from "../../stores/drafts";
import { ComposerInput, type ComposerProps } from "./input";

interface DraftComposerProps {
  readonly composer: Omit<ComposerProps, "value">;
  readonly draftId: string;
  /** What stands there is on its way to the coworker. */
  readonly hidden: boolean;
}

/** The message box with what stands unsent in it. Only it is drawn again while the person types. */
export function DraftComposer({ composer, draftId, hidden }: DraftComposerProps) {
  const draft = useDraftText(draftId);
  return <ComposerInput {...composer} value={hidden ? "" : draft} />;
}
