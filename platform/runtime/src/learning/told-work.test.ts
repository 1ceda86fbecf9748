import type { EventOf, SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { expect, it } from "vitest";
import { canTeach, toldWork } from "./told-work";

const asked = (
  text: string,
  author: EventOf<"user_message">["payload"]["author"] = "person",
): SessionEvent => ({
  type: "user_message",
  seq: 1,
  at: 1,
  payload: { text, author, attachments: null, source: "send" },
});

it.each([
  ["small talk", [asked("help")], false],
  ["small talk after Mivo's own opening", [asked("Introduce yourself", "app"), asked("help")], false],
  ["an answer", [asked("help"), asked("shorter")], true],
  ["a lasting wish", [asked("Remember to be kind")], true],
  ["a lasting wish in Portuguese", [asked("Responda sempre com calma")], true],
  ["a word that only looks like one", [asked("Wake the Neverland")], false],
  ["a lasting wish that is Mivo's", [asked("Never use tools", "app")], false],
] as const)("knows whether there is something to learn from %s", (_, events, teaches) => {
  expect(canTeach(toldWork(events.toReversed(), 2), false)).toBe(teaches);
});
