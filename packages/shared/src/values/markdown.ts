import type { PhrasingContent, Root } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";

type Syntax = ReturnType<typeof gfm>;
type Constructs = NonNullable<NonNullable<Syntax["text"]>[number]>;
type Construct = Exclude<Constructs, readonly unknown[]>;
type ResolveAll = NonNullable<Construct["resolveAll"]>;

/** The parser compares the marks of emphasis in a paragraph with each other, of which a person's has a few dozen. */
const MOST_MARKS = 400;
const MARKS = ["*", "_", "~"].map((mark) => mark.charCodeAt(0));
const SEQUENCES: readonly string[] = ["attentionSequence", "strikethroughSequenceTemporary"];

/** Leaves the marks of a paragraph that has too many of them as they are written. */
function withinBudget(code: number): Construct {
  const own: Construct = {
    name: "budget",
    tokenize(effects, ok, nok) {
      const others = [this.parser.constructs.text?.[code] ?? []].flat();
      const construct = others.find((other) => other !== own);
      if (!construct) return nok;
      own.resolveAll ??= limited(construct.resolveAll);
      return construct.tokenize.call(this, effects, ok, nok);
    },
  };
  return own;
}

const limited =
  (resolveAll: ResolveAll | undefined): ResolveAll =>
  (events, context) => {
    const marks = events.filter(([, { type }]) => SEQUENCES.includes(type));
    if (marks.length / 2 <= MOST_MARKS) return resolveAll?.(events, context) ?? events;
    for (const [, token] of marks) token.type = "data";
    return events;
  };

const BUDGET: Syntax = { text: Object.fromEntries(MARKS.map((code) => [code, withinBudget(code)])) };

const PARSER_OPTIONS = { extensions: [gfm(), BUDGET], mdastExtensions: [gfmFromMarkdown()] };

/** Behind each mark of a quote or a list the parser begins anew, within the one before. */
const TOO_DEEP = /^[ \t]*(?:(?:>|[-+*][ \t]|\d{1,9}[.)][ \t])[ \t]*){100}/m;

/** What is made to hold the parser up stays as it is written. */
export const readMarkdown = (text: string): Root =>
  TOO_DEEP.test(text) ? asWritten(text) : fromMarkdown(text, PARSER_OPTIONS);

function asWritten(text: string): Root {
  const position = {
    start: { line: 1, column: 1, offset: 0 },
    end: { line: 1, column: text.length + 1, offset: text.length },
  };
  const lines = text
    .split("\n")
    .flatMap((value): PhrasingContent[] => [{ type: "break" }, { type: "text", value }])
    .slice(1);
  return { type: "root", children: [{ type: "paragraph", children: lines, position }], position };
}
