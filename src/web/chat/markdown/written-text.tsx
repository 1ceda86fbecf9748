const CHARS_PER_LINE = 90;
const LINE_HEIGHT = 24;

/** About how high a text is, in pixels. */
export const estimatedHeight = ({ length }: string): number =>
  Math.ceil(length / CHARS_PER_LINE) * LINE_HEIGHT;

/** Lines of any length, some at a time. */
const SOME_LINES = /.{1,4000}(?:\n|$)|.{1,4000}/gs;

/** A text without any markup of its own, of any length. */
export function WrittenText({ text }: { readonly text: string }) {
  return (
    <div className="wrap-anywhere whitespace-pre-wrap">
      {text.match(SOME_LINES)?.map((lines, index) => (
        <div
          // biome-ignore lint/suspicious/noArrayIndexKey: lines are only added.
          key={index}
          className="[content-visibility:auto]"
          style={{ containIntrinsicSize: `auto ${estimatedHeight(lines)}px` }}
        >
          {lines}
        </div>
      ))}
    </div>
  );
}
