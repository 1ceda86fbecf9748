import { newUuidV7 } from "@mivo/shared/runtime/ids";

interface Text {
  readonly id: string;
  readonly source: string | null;
  readonly pieces: string[];
}

/** Joins the pieces in which an AI app writes, so that each text is told live and kept once, as a whole. */
export function createTextWriter(
  tellPiece: (message_id: string, index: number, delta: string) => void,
  keep: (message_id: string, text: string) => void,
) {
  let text: Text | null = null;
  let last = "";

  function finish(): void {
    if (!text) return;
    const { id, pieces } = text;
    text = null;
    last = pieces.join("");
    keep(id, last);
  }

  return {
    /** `source` is the AI app's own name of the text; another one begins a new text. */
    write(delta: string, source: string | null): void {
      if (delta === "") return;
      if (text && text.source !== source) finish();
      text ??= { id: `txt_${newUuidV7()}`, source, pieces: [] };
      text.pieces.push(delta);
      tellPiece(text.id, text.pieces.length - 1, delta);
    },
    finish,
    /** The text that was finished last since this was asked for; empty for none. */
    takeLast(): string {
      const taken = last;
      last = "";
      return taken;
    },
  };
}
