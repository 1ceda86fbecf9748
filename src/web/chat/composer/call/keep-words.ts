import type { BrainstormLoop } from "@mivo/shared/voice/conversation";
import { joinTexts } from "../../../stores/draft";
import type { SendOptions } from "../../../stores/message";
import type { DraftActions } from "../../open/draft-actions";

/** What the person said or typed in a call outlives it, and the page, unless it was sent. */
export function keepWords(
  submit: (text: string, options: SendOptions) => Promise<boolean>,
  draft: Pick<DraftActions, "id" | "read" | "set" | "reserveSendKey">,
) {
  /** With this the chat's draft begins, too. */
  let typed = "";
  let isOver = false;

  function hold(text: string): void {
    const { text: all } = draft.read();
    const rest = all.startsWith(typed) ? all.slice(typed.length).trimStart() : all;
    typed = text;
    draft.set(joinTexts(text, rest));
  }
  return {
    async send(text: string, key: string): Promise<boolean> {
      const isTyped = text === typed.trim();
      const isSent = await submit(text, { key, ...(isTyped && { draftId: draft.id }) });
      if (isTyped) {
        if (isSent && isOver) hold("");
      } else if (!isSent) {
        draft.set(joinTexts(text, draft.read().text));
        // Whichever way it is sent again, it arrives once.
        void draft.reserveSendKey(text, key);
      }
      return isSent;
    },
    follow({ composer }: Pick<BrainstormLoop, "composer">): () => void {
      return composer.subscribe(() => {
        const { view, text } = composer.getSnapshot();
        isOver = view === "off";
        if (!isOver && text !== typed) hold(text);
      });
    },
  };
}
