/*
 * Times the formatting of five catalog texts, with JSON.parse of the same texts as a yardstick.
 * formatMessage keeps each text once parsed, so after the first round the first figure is for
 * formatting alone.
 */
import { bench, describe } from "vitest";
import { formatMessage, type MessageArguments } from "./message-format";

const messages: readonly [text: string, values: MessageArguments][] = [
  ["Try again", {}],
  ["{agent} needs your OK", { agent: "Ada" }],
  ["{count, plural, one {# thing needs your OK} other {# things need your OK}}", { count: 12 }],
  [
    "{count, plural, =0 {{agent} didn’t find anything new to keep} one {{agent} learned one thing} other {{agent} learned # things}}",
    { count: 3, agent: "Ada" },
  ],
  ["{day, selectordinal, one {#st} two {#nd} few {#rd} other {#th}} of the month", { day: 22 }],
];
/**
 * Encoded out here, so that the second benchmark times the parsing and not the encoding.
 */
const json = messages.map(([text]) => JSON.stringify(text));

describe("messages", () => {
  bench("format five catalog texts", () => {
    for (const [text, values] of messages) formatMessage(text, values, "en", "en-GB");
  });
  bench("JSON.parse of the same texts", () => {
    for (const text of json) JSON.parse(text);
  });
});
