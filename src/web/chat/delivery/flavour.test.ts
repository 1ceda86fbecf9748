import { withBrainstormGuidance } from "@mivo/shared/runtime/protocol/message-markers";
import { afterEach, expect, it } from "vitest";
import { resetAppData } from "../../stores/lifecycle";
import { appendSessionEvents } from "../../stores/session-events";
import { brainstormFlavour, setSpokenChat, settleBrainstormFlavour } from "./flavour";

afterEach(resetAppData);

it("tells the coworker once after a call that people write again", () => {
  const deliver = () => {
    const flavour = brainstormFlavour("c");
    settleBrainstormFlavour("c", flavour);
    return flavour?.kind;
  };
  setSpokenChat("c", true);
  expect([deliver(), deliver()]).toEqual(["spoken", "spoken"]);
  setSpokenChat("c", false);
  expect([deliver(), deliver()]).toEqual(["written", undefined]);
});

it("knows after a reload that the last message was spoken", () => {
  const text = withBrainstormGuidance("Hello", "spoken");
  const payload = { text, person_text: "Hello", attachments: null, source: "send" as const };
  appendSessionEvents("c", [{ type: "user_message", seq: 1, at: 1, payload }]);
  expect(brainstormFlavour("c")?.kind).toBe("written");
  expect(brainstormFlavour("other")).toBeNull();
});
