import { expect, it } from "vitest";
import {
  answer,
  ask,
  call,
  delivery,
  done,
  eventsOf,
  type Step,
  said,
  stopped,
  text,
} from "../../../stores/sample-session";
import { createEndingReader } from "./turn-endings";

const limit: Step = ["rate_limited", { harness: "claude", message: "No more today", resets_at: null }];
const error: Step = ["error", { message: "Odd" }];
const read = (key: number) => delivery(key, "read");
const interrupted: Step = ["interrupted", { reason: "interrupt" }];

it.each<[name: string, steps: readonly Step[], endings: readonly string[]]>([
  ["the last message", [said("Go", 1), limit], ["limit"]],
  ["an earlier message", [said("Go", 1), error, said("Again", 2), text("Hi"), done], ["failed"]],
  ["a text cut short", [said("Go", 1), text("I was"), error], ["failed begun"]],
  ["a request left open", [said("Go", 1), ask(1), error], ["failed begun"]],
  ["a reason that is told as the answer", [said("Go", 1), text("No more today"), limit], ["limit"]],
  ["the message that cut in", [said("Go", 1), call("a"), interrupted, said("Wait", 2)], ["steered begun"]],
  [
    "no refusal that said what to do instead",
    [said("Go", 1), call("a"), ask(1), answer(1, "deny", "Wait"), interrupted, said("Wait", 2)],
    [],
  ],
  ["nobody who cut in", [said("Go", 1), text("On it"), interrupted], []],
  ["work that went on", [said("Go", 1), error, text("There it is"), done], []],
  [
    "no message that went along with a later one",
    [said("Go", 1), limit, said("On", 2), read(1), text("Hi"), done],
    [],
  ],
  [
    "each message that was refused together",
    [said("Go", 1), limit, said("On", 2), read(1), text("No more today"), limit],
    ["limit", "limit"],
  ],
  ["no message that is carried out after all", [said("Go", 1), error, read(1)], []],
  ["a message once that was carried out in vain, too", [said("Go", 1), error, read(1), limit], ["limit"]],
  ["a stop by the person", [said("Go", 1), text("On it"), stopped], []],
])("tells of %s", (_, steps, endings) => {
  const reader = createEndingReader();
  for (const event of eventsOf(steps)) reader.read(event);
  expect(reader.endings().map(({ cause, begun }) => (begun ? `${cause} begun` : cause))).toEqual(endings);
});
