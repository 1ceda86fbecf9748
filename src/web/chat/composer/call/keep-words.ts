import type { BrainstormLoop } from "@mivo/shared/voice/conversation";
import type { SendOptions } from "../../../stores/message";

/** What the person said or typed in a call outlives it, unless it was sent. */
export function keepWords(
  submit: (text: string, options: SendOptions) => Promise<boolean>,
  keepTyped: (text: string) => void,
  keepUnsent: (text: string, key: string) => void,
) {
  let typed = "";
  let isOver = false;
  let onItsWay: string | null = null;
  return {
    async send(text: string, key: string): Promise<boolean> {
      const isTyped = text === typed.trim();
      if (isTyped) onItsWay = text;
      const isSent = await submit(text, { key });
      if (isTyped) onItsWay = null;
      // What was typed still stands in the call where that goes on.
      if (!isSent && (isOver || !isTyped)) keepUnsent(text, key);
      return isSent;
    },
    follow({ composer }: Pick<BrainstormLoop, "composer">): () => void {
      return composer.subscribe(() => {
        const { view, text } = composer.getSnapshot();
        isOver = view === "off";
        if (isOver && typed.trim() !== "" && typed.trim() !== onItsWay) keepTyped(typed);
        typed = text;
      });
    },
  };
}
