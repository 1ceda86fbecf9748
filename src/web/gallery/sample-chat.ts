import { NormalisedEventSchema, type SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { TranscriptInput } from "../chat/transcript/model/model";

// Short ways to write down what happens in a chat.

export const SESSION = "ses_0192f3a1-7c4e-7abc-8def-0123456789ab";
export const MORNING = new Date(2026, 4, 4, 9, 12).getTime();
export const id = (number: number) => `0192f3a1-7c4e-7abc-8def-${number.toString(16).padStart(12, "0")}`;

export type Step = readonly [type: SessionEvent["type"], payload: object];

export const said = (text: string, key: number, more: object = {}): Step => [
  "user_message",
  { text, attachments: null, source: "send", key: id(key), ...more },
];
export const wrote = (text: string, message?: number): Step => [
  "text",
  { text, ...(message !== undefined && { message_id: `txt_${id(message)}` }) },
];
export const called = (call_id: string, tool: string, input: object): Step => [
  "tool_call",
  { call_id, tool, input: JSON.stringify(input) },
];
export const answered = (call_id: string, output = "ok", is_error = false): Step => [
  "tool_result",
  { call_id, output, is_error },
];
export const asked = (request: number, tool: string, input: object): Step => [
  "permission_request",
  { request_id: `req_${id(request)}`, tool, input: JSON.stringify(input), kind: null },
];
export const resolved = (
  request: number,
  decision: "allow" | "deny",
  instead: string | null = null,
): Step => ["permission_resolved", { request_id: `req_${id(request)}`, decision, instead }];
export const DONE: Step = ["done", { summary: null }];

export const eventsOf = (steps: readonly Step[], firstSeq = 1): readonly SessionEvent[] =>
  steps.map(([type, payload], index) => {
    const seq = firstSeq + index;
    return {
      ...NormalisedEventSchema.parse({ type, payload }),
      seq,
      at: MORNING + seq * 20_000,
    } as SessionEvent;
  });

export const chatOf = (events: TranscriptInput["events"]): TranscriptInput => ({
  sessionId: SESSION,
  harness: "claude",
  project: "Reports",
  cwd: "/home/ana/Reports",
  outgoing: [],
  events,
});
