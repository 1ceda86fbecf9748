import type { BrainstormLoop } from "@mivo/shared/voice/conversation";
import { joinTexts } from "../../../stores/draft";
import type { DraftActions } from "../../open/draft-actions";

/**
 * What the person types in a call outlives it, and the page: the chat's draft begins with it. `submit` sends a text and leaves
 * `rest` in that draft.
 */
export function keepWords(
  submit: (text: string, key: string, rest: string) => Promise<boolean>,
  draft: Pick<DraftActions, "read" | "set">,
) {
  let typed = "";
  /** It stands in the call's own field until it has arrived, and no more in the draft. */
  let sent = "";

  function rest(): string {
    const { text } = draft.read();
    return text.startsWith(typed) ? text.slice(typed.length).trimStart() : text;
  }
  return {
    async send(text: string, key: string): Promise<boolean> {
      const isTyped = text === typed.trim();
      const left = isTyped ? rest() : draft.read().text;
      if (isTyped) {
        sent = typed;
        typed = "";
      }
      const isSent = await submit(text, key, left);
      // It is back, and the person goes on with it where they typed it.
      if (isTyped && draft.read().text.startsWith(text)) typed = text;
      return isSent;
    },
    follow({ composer }: Pick<BrainstormLoop, "composer">): () => void {
      return composer.subscribe(() => {
        const { view, text } = composer.getSnapshot();
        if (view === "off" || text === sent) return;
        sent = "";
        if (text === typed) return;
        const next = joinTexts(text, rest());
        typed = text;
        draft.set(next);
      });
    },
  };
}
