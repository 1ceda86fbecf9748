import { expect, it } from "vitest";
import { EMPTY_LOG, mergeEvents } from "../../../stores/event-log";
import { call, eventsOf, type Step, text, textId } from "../../../stores/sample-session";
import { createTextReader } from "./texts";

function turnTexts(
  steps: readonly Step[],
  live: { readonly messageId: string; readonly text: string } | null = null,
  breaks: readonly number[] = [],
) {
  const reader = createTextReader(breaks);
  const { log } = mergeEvents(EMPTY_LOG, eventsOf(steps));
  for (const event of log) reader.read(event);
  return [...reader.news(log, live).values()].flatMap((text) => text ?? []);
}

const live = (id: number, words = "now") => ({ messageId: textId(id), text: words });
const limit: Step = ["rate_limited", { harness: "claude", resets_at: null, message: "Limit reached" }];

const cases: readonly [
  name: string,
  steps: readonly Step[],
  options: { readonly live?: ReturnType<typeof live>; readonly breaks?: readonly number[] },
  texts: readonly (readonly [id: string, seq: number, text: string, streaming?: true])[],
][] = [
  [
    "joins what follows each other",
    [text("a", 1), text("b", 2), text("c")],
    {},
    [[textId(1), 1, "a\n\nb\n\nc"]],
  ],
  [
    "parts texts at a call, with an id each",
    [text("a", 1), call("x"), text("b", 1)],
    {},
    [
      [textId(1), 1, "a"],
      [`${textId(1)}:3`, 3, "b"],
    ],
  ],
  [
    "parts texts at a marker",
    [text("a"), text("b")],
    { breaks: [1] },
    [
      ["1", 1, "a"],
      ["2", 2, "b"],
    ],
  ],
  [
    "writes on below a call",
    [text("a", 1), call("x")],
    { live: live(2) },
    [
      [textId(1), 1, "a"],
      [textId(2), 2.5, "now", true],
    ],
  ],
  ["writes on in the same text", [text("a", 1)], { live: live(2) }, [[textId(1), 1, "a\n\nnow", true]]],
  [
    "leaves out what repeats the error",
    [text("a"), call("x"), text("Limit reached"), limit],
    {},
    [["1", 1, "a"]],
  ],
  ["also while it is being written", [text("a"), limit], { live: live(2, "Limit reached") }, [["1", 1, "a"]]],
];

it.each(cases)("%s", (_name, steps, options, texts) => {
  const found = turnTexts(steps, options.live, options.breaks);
  expect(
    found.map(({ id, seq, text: words, streaming }) => [id, seq, words, ...(streaming ? [true] : [])]),
  ).toEqual(texts);
});

it("knows which event wrote which part", () => {
  const [joined] = turnTexts([text("one"), text("two")]);
  expect(joined?.sources.map(({ start, end }) => joined.text.slice(start, end))).toEqual(["one", "two"]);
});
