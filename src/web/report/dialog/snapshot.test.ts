import type { Chat } from "@mivo/shared/records/chat";
import { FeedbackRequestSchema } from "@mivo/shared/report/telemetry";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { beforeEach, expect, it } from "vitest";
import { resetAppData } from "../../stores/lifecycle";
import { putCachedRecord } from "../../stores/records";
import { eventsOf, said, uuid } from "../../stores/sample-session";
import { appendSessionEvents } from "../../stores/session-events";
import { applySessionStatuses } from "../../stores/sessions";
import { diagnosticSnapshot } from "./snapshot";

const idOf = (number: number) => `ses_${uuid(number)}`;
const [FIRST, NOW, HELPER, INNER, ELSEWHERE, IDLE] = [idOf(1), idOf(2), idOf(3), idOf(4), idOf(5), idOf(6)];

const status = (session_id: string, parent: string | null = null, path?: string) =>
  ({
    session_id,
    parent_session_id: parent,
    state: "running",
    mode: "auto",
    isolation: "none",
    harness: "claude",
    model: "m".repeat(200),
    last_event_at: null,
    pending_permission: path
      ? {
          request_id: `req_${uuid(9)}`,
          tool: "Write",
          input: JSON.stringify({ file_path: path }),
          kind: null,
        }
      : null,
  }) as SessionStatus;

beforeEach(() => {
  resetAppData();
  applySessionStatuses([
    status(ELSEWHERE, null, `/data/${"a".repeat(2000)}`),
    status(INNER, HELPER),
    status(HELPER, NOW),
    status(IDLE),
    status(NOW),
    status(FIRST),
  ]);
  const chat = { active_session_id: NOW, session_ids: [FIRST, NOW] } as unknown as Chat;
  putCachedRecord({ table: "chats", id: FIRST, value: chat });
  appendSessionEvents(NOW, eventsOf(Array.from({ length: 250 }, () => said("Hello"))));
});

it("tells of the chat with its helpers, and of what waits elsewhere, within what a report may carry", () => {
  const snapshot = diagnosticSnapshot(FIRST);
  expect(snapshot.sessions?.map(({ session_id }) => session_id)).toEqual([
    NOW,
    FIRST,
    INNER,
    HELPER,
    ELSEWHERE,
  ]);
  expect(snapshot.chat).toMatchObject({ session_id: NOW, engine: "claude" });
  expect(snapshot.chat?.helpers.map(({ session_id }) => session_id)).toEqual([INNER, HELPER]);
  expect(snapshot.chat?.events[0]).toMatchObject({ seq: 51 });
  const request = { type: "feedback", description: "It broke", ...snapshot };
  expect(FeedbackRequestSchema.safeParse(request).error).toBeUndefined();
});

it("tells of no chat where none is open", () => {
  const { chat, sessions } = diagnosticSnapshot(null);
  expect(chat).toBeUndefined();
  expect(sessions).toMatchObject([{ session_id: ELSEWHERE, waiting: { tool: "Write" } }]);
});
