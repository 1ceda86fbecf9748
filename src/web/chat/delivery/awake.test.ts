import { callerOver } from "@mivo/shared/runtime/calling/call";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { afterEach, expect, it } from "vitest";
import { setCurrentRuntime } from "../../stores/current-runtime";
import { resetAppData } from "../../stores/lifecycle";
import { applySessionStatus } from "../../stores/sessions";
import { keepCoworkerAwake } from "./awake";

const CHAT = `ses_${newUuidV7()}`;
const MINUTE = 60_000;

afterEach(() => {
  setCurrentRuntime(null);
  resetAppData();
});

it("has an AI app that may rest start while the person writes, and asks no more often than that takes", () => {
  const asked: object[] = [];
  const connect = () =>
    setCurrentRuntime(
      callerOver({
        async callTool({ arguments: given }) {
          asked.push(given ?? {});
          return { structuredContent: { session_id: CHAT, state: "done" } };
        },
      }),
    );
  const turn = (state: SessionStatus["state"]) =>
    applySessionStatus({ session_id: CHAT, state, last_event_at: null } as SessionStatus);

  connect();
  turn("running");
  keepCoworkerAwake(CHAT, 0);
  expect(asked).toEqual([]);
  turn("done");
  for (const minute of [0, 1, 9]) keepCoworkerAwake(CHAT, minute * MINUTE);
  expect(asked).toEqual([{ session_id: CHAT, warm: true }]);
  keepCoworkerAwake(CHAT, 11 * MINUTE);
  expect(asked).toHaveLength(2);
  // A Runtime that has just started has no AI app at all.
  connect();
  keepCoworkerAwake(CHAT, 12 * MINUTE);
  expect(asked).toHaveLength(3);
});
