import { useEffect, useState } from "react";
import { LongMarkdown } from "../chat/markdown/long-markdown";
import { Markdown } from "../chat/markdown/text";
import { Button } from "../ui/button";
import { Section } from "./specimens";

const ANSWER = `I went through the three reports and **two of them disagree** about last quarter. Here is what I found, and what I would change before you send them on.

## What differs

The sales report counts an order when it is *placed*, the finance report when it is ~~sent~~ **paid**. That explains 214 of the 230 missing orders; the rest are returns, which only \`finance-q3.xlsx\` holds. See [the notes](notes/q3.md) or the [definition that both teams agreed on](https://example.com/definitions "Definitions").

- Orders that were placed in September and paid in October
- Returns, which the sales report leaves out:
  - 12 from the shop in Bergen
  - 4 from the web
- Two orders that were entered twice

### What I would do

1. Use the paid date everywhere. It is what the auditors look at, and it is the only date that both systems write down without a person's help.
2. Run the check again:
   \`\`\`sh
   npm run check -- --quarter 3
   \`\`\`
3. Tell both teams, with this table:

| Region | Placed | Paid | Difference |
| :--- | ---: | ---: | ---: |
| Norway | 1,204 | 1,102 | 102 |
| Brazil | 986 | 874 | 112 |
| Elsewhere, without the countries that only order through partners | 311 | 295 | 16 |

> The paid date is the date on which the bank confirms the payment.
>
> It is never earlier than the placed date.

- [x] Compare the reports
- [x] Find the orders that were entered twice
- [ ] Write to both teams, and ask them to look at the returns of the shop in Bergen before the end of the week

The check itself is short:

\`\`\`ts
export function difference(placed: readonly Order[], paid: readonly Order[]): readonly Order[] {
  const known = new Set(paid.map(({ id }) => id));
  return placed.filter(({ id }) => !known.has(id)); // what was ordered, and not paid for until the quarter ended
}
\`\`\`

---

#### Open questions

Who enters the returns?[^1] An HTML tag such as <b>this one</b> stays as it was written, and a picture is a link: ![the chart of all regions](https://example.com/chart.png).

A loose list:

1. The first item has a second paragraph.

   It explains the first one.

2. The second item does not.

[^1]: The shop does it on Mondays, the web at once.
`;

const DENSE = `### A denser text

The same rules with less room. \`npm test\` runs everything.

- One
- Two

| Name | State |
| --- | --- |
| build | done |
| tests | running |

\`\`\`
A block without a language
\`\`\`
`;

export function MarkdownSpecimens() {
  return (
    <Section title="Markdown">
      <div className="max-w-measure">
        <Markdown text={ANSWER} />
      </div>
      <div className="max-w-measure" data-markdown-density="compact">
        <Markdown text={DENSE} labels={{ footnotes: "Footnotes", backReference: "Back {n}" }} />
      </div>
      <div id="long-code" className="max-w-measure">
        <LongMarkdown text={`\`\`\`ts\n${LONG_CODE}\n\`\`\`\n`} />
      </div>
      <ArrivingAnswer />
    </Section>
  );
}

const CHARACTERS_PER_STEP = 40;

/** An answer as it arrives; before that it stands still in the middle of its table. */
function ArrivingAnswer() {
  const [length, setLength] = useState(ANSWER.indexOf("| Brazil"));
  const [isWriting, setWriting] = useState(false);
  const isDone = length >= ANSWER.length;
  useEffect(() => {
    if (!isWriting || isDone) return;
    const timer = setTimeout(() => setLength(length + CHARACTERS_PER_STEP), 30);
    return () => clearTimeout(timer);
  }, [isWriting, isDone, length]);
  return (
    <div className="flex max-w-measure flex-col items-start gap-space-16">
      <Button
        variant="secondary"
        track="common.tryAgain"
        onClick={() => {
          setLength(0);
          setWriting(true);
        }}
      >
        Write
      </Button>
      <div className="w-full">
        <Markdown text={ANSWER.slice(0, length)} streaming={!isDone} />
      </div>
    </div>
  );
}

const LONG_CODE = Array.from(
  { length: 400 },
  (_, index) => `const order${index + 1} = readOrder(${index + 1});`,
).join("\n");
