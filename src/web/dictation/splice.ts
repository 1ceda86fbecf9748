const OPENS = /[\s([{]$/;
const CLOSES = /^[\s.,!?;:)\]}]/;

/** Puts a text in place of the selection, with the blanks that it needs there; the caret goes right behind it. */
export function spliceWithSpacing(value: string, start: number, end: number, text: string) {
  const [before, after] = [value.slice(0, start), value.slice(end)];
  const gap = before === "" || OPENS.test(before) || CLOSES.test(text) ? "" : " ";
  const rest = after === "" || CLOSES.test(after) ? after : ` ${after}`;
  const upToCaret = before + gap + text;
  return { value: upToCaret + rest, caret: upToCaret.length };
}
