export interface TextSelection {
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

export const selectionOf = ({
  value: text,
  selectionStart: start,
  selectionEnd: end,
}: HTMLTextAreaElement): TextSelection => ({ text, start, end });

/** Where the person goes on in a text that was changed around them: at the same words. */
export function selectionIn(
  text: string,
  { text: before, start, end }: TextSelection,
): Pick<TextSelection, "start" | "end"> {
  const behind = before.slice(end);
  const isAddedTo = behind !== "" && text.startsWith(before);
  const isChangedBehind = isAddedTo || !text.endsWith(behind);
  const isInFrontSame = text.startsWith(before.slice(0, end));
  const place = !isChangedBehind ? text.length - behind.length : isInFrontSame ? end : text.length;
  const isSelectedSame = text.slice(0, place).endsWith(before.slice(start, end));
  return { start: isSelectedSame ? place - (end - start) : place, end: place };
}
