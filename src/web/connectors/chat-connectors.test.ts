import type { ConnectorScope } from "@mivo/shared/connectors/store";
import { expect, it } from "vitest";
import { builtInInChat, savedInChat } from "./chat-connectors";

const PLACES = {
  chat: { kind: "chat", id: "1" },
  coworker: { kind: "coworker", id: "ana" },
  project: { kind: "project", id: "site" },
} as const;

/** The places in which the connector is on; those after a minus turn it off. */
const read = (places: string) => {
  const has =
    (mark: string) =>
    (_: string, { kind }: ConnectorScope) =>
      places.split(" ").includes(mark + kind);
  return { on: has(""), off: has("-"), ready: () => true };
};

it.each([
  ["", "chat", false],
  ["chat", "chat", true],
  ["chat coworker", "coworker", true],
  ["coworker project", "project", true],
])("has a person's connector that is on in '%s' settled by the %s: %s", (places, settledBy, on) => {
  expect(savedInChat("mail", PLACES, read(places))).toEqual({ settledBy, on });
});

it.each([
  ["chat coworker project", "chat", true],
  ["-chat coworker project", "chat", false],
  ["chat -coworker project", "coworker", false],
  ["chat -coworker -project", "project", false],
  // One that starts off.
  ["", "chat", false],
  ["coworker", "chat", true],
])("has a built-in connector that is on or off in '%s' settled by the %s: %s", (places, settledBy, on) => {
  expect(builtInInChat("screen", PLACES, read(places))).toEqual({ settledBy, on });
});
