import { useEffect, useMemo } from "react";
import { useStableCallback } from "../hooks/stable-callback";
import { useStore } from "../hooks/use-store";
import { currentDraft } from "../stores/drafts";
import { pressedKey } from "../ui/keys";
import type { TextSelection } from "../ui/selection";
import { dictationInto, isBusyDictating, isDictationOffered } from "./dictations";
import { dictationModelControls } from "./model-controls";

interface DictatedField {
  readonly draftId: string;
  /** Where the person's selection is; null at the end of the text. */
  readonly selection: () => Pick<TextSelection, "start" | "end"> | null;
  readonly disabled: boolean;
}

export type ComposerDictation = ReturnType<typeof useComposerDictation>;

/** Lets the person speak into the draft that a text field shows. */
export function useComposerDictation({ draftId, selection, disabled }: DictatedField) {
  const dictation = useMemo(() => dictationInto(draftId), [draftId]);
  const start = useStableCallback(async () => {
    const model = dictationModelControls();
    if (disabled || !model) return;
    if (!model.getSnapshot().status) await model.execute("status");
    if (model.getSnapshot().status?.phase !== "ready") {
      model.open("download");
      return;
    }
    const { text } = currentDraft(draftId);
    await dictation.start({ text, ...(selection() ?? { start: text.length, end: text.length }) });
  });

  const phase = useStore(dictation);
  const busy = isBusyDictating(phase);

  useEffect(() => (disabled ? undefined : dictation.show(start)), [disabled, dictation, start]);
  useEffect(() => {
    if (!busy) return;
    const hide = () => {
      if (document.hidden) void dictation.finish();
    };
    const cancelByKey = (event: KeyboardEvent) => {
      if (pressedKey(event) !== "Escape") return;
      event.preventDefault();
      event.stopImmediatePropagation();
      dictation.cancel();
    };
    document.addEventListener("visibilitychange", hide);
    window.addEventListener("keydown", cancelByKey, true);
    return () => {
      document.removeEventListener("visibilitychange", hide);
      window.removeEventListener("keydown", cancelByKey, true);
    };
  }, [busy, dictation]);

  return {
    available: isDictationOffered(),
    phase,
    spectrum: dictation.spectrum,
    active: phase === "listening" || phase === "writing",
    busy,
    caret: dictation.caret,
    clear: dictation.clear,
    cancel: dictation.cancel,
    finish: dictation.finish,
    start,
  };
}
