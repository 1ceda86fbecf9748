import type { Scene } from "./scene";

const MARKDOWN = `## A small report

This text has **bold**, *italic*, \`code\` and a [link](https://example.com).

1. First
2. Second
   - with a detail

| Month | Sales |
|---|---:|
| May | 120 |
| June | 145 |

\`\`\`ts
const total = sales.reduce((sum, month) => sum + month, 0);
\`\`\`

> And a quote to end with.
`;

/** Plain answers. */
export const ANSWERS: readonly Scene[] = [
  {
    usage: "markdown [<n> times[, <n> per second]]",
    shows: "a formatted answer, also a very long one; its words come at that pace",
    pattern: /^markdown(?: (\d+) times(?:, (\d+) per second)?)?$/i,
    play: (turn, [, times = "1", perSecond]) => {
      const answer = `${MARKDOWN}\n`.repeat(Number(times));
      // Each word comes with the blanks behind it.
      const words = answer.match(/\S+\s+/g) ?? [];
      return perSecond ? turn.sayWords(words, Number(perSecond)) : turn.say(answer);
    },
  },
  {
    usage: "say <text>",
    shows: "an answer with that text",
    pattern: /^say (.+)$/i,
    play: (turn, [, text = ""]) => turn.say(text),
  },
  {
    usage: "repeat after me <text>",
    shows: "the same, for somebody who talks: other words may come before it",
    pattern: /\brepeat after me (.+)$/i,
    play: (turn, [, text = ""]) => turn.say(text),
  },
  {
    usage: "call this <title>",
    shows: "an app that names the conversation",
    pattern: /^call this (.+)$/i,
    play: (turn, [, title = ""]) => turn.report({ sessionUpdate: "session_info_update", title }),
  },
  {
    usage: "think",
    shows: "thoughts before the answer",
    pattern: /^think(?: about (.+))?$/i,
    play: async (turn, [, subject = "this"]) => {
      await turn.think(`Let me look at ${subject} from two sides first. The short way is enough.`);
      await turn.say("I have thought about it.");
    },
  },
];
