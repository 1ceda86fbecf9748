import { type EventOf, NormalisedEventSchema, type SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { OutgoingEntry } from "./send-queue";

// Short ways to write a session's events down, for tests, benches and the gallery.

type EventType = SessionEvent["type"];
type Payload<Type extends EventType> = EventOf<Type>["payload"];

export const SESSION = "ses_0192f3a1-7c4e-7abc-8def-0123456789ab";
export const OTHER_SESSION = "ses_0192f3a1-7c4e-7abc-8def-0123456789ac";

/** A key or id that ends with the number. */
export const uuid = (number: number): string =>
  `0192f3a1-7c4e-7abc-8def-${number.toString(16).padStart(12, "0")}`;

export type Step = readonly [type: EventType, payload: unknown];

const step = <Type extends EventType>(type: Type, payload: Payload<Type>): Step => [type, payload];

/** A tool's input as the AI app writes it. */
const inputText = (input: string | object) => (typeof input === "string" ? input : JSON.stringify(input));

export const done = step("done", { summary: null });
export const stopped = step("interrupted", { reason: "cancel", origin: "person" });
export const textId = (number: number) => `txt_${uuid(number)}`;
export const text = (words: string, id?: number) =>
  step("text", { text: words, ...(id !== undefined && { message_id: textId(id) }) });
export const call = (call_id: string, tool = "Read", input: string | object = { file_path: "/data/a.md" }) =>
  step("tool_call", { call_id, tool, input: inputText(input) });
export const result = (call_id: string, output = "ok", is_error = false) =>
  step("tool_result", { call_id, output, is_error });
export const ask = (request: number, tool = "Bash", input: string | object = "") =>
  step("permission_request", {
    request_id: `req_${uuid(request)}`,
    tool,
    input: inputText(input),
    kind: null,
  });
export const answer = (request: number, decision: "allow" | "deny", instead: string | null = null) =>
  step("permission_resolved", { request_id: `req_${uuid(request)}`, decision, instead });
export const unanswered = (request: number) =>
  step("permission_resolved", {
    request_id: `req_${uuid(request)}`,
    decision: "deny",
    instead: null,
    by: "cancel",
  });
export const refused = (tool: string, reason: string) => step("tool_refused", { tool, input: "{}", reason });
export const failed = (message: string, more: Partial<Payload<"error">> = {}) =>
  step("error", { message, code: null, start_reason: undefined, ...more });
export const said = (words: string, key?: number, more: Partial<Payload<"user_message">> = {}) =>
  step("user_message", {
    text: words,
    attachments: null,
    source: "send",
    ...(key !== undefined && { key: uuid(key) }),
    ...more,
  });
export const delivery = (key: number, state: Payload<"message_delivery">["state"], at = 1000) =>
  step("message_delivery", { session_id: SESSION, key: uuid(key), state, at });

/** Numbers the events, a second apart, and checks that each is one. */
export const eventsOf = (steps: readonly Step[], firstSeq = 1): readonly SessionEvent[] =>
  steps.map(([type, payload], index) => {
    const seq = firstSeq + index;
    return { ...NormalisedEventSchema.parse({ type, payload }), seq, at: 1000 * seq } as SessionEvent;
  });

/** A message that the page has sent. */
export const sent = (id: number, words: string, entry: Partial<OutgoingEntry> = {}): OutgoingEntry => ({
  id,
  message: { key: uuid(id), text: words, author: "person" },
  queued: false,
  ...entry,
});
