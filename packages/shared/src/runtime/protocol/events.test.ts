import { describe, expect, it } from "vitest";
import { fullToolInput, SessionEventSchema } from "./events";
import { sampleEvent } from "./sample-events";

/** The event's payload after reading it with these fields changed; undefined when it is refused. */
function read(type: Parameters<typeof sampleEvent>[0], change: object): unknown {
  const event = sampleEvent(type);
  return SessionEventSchema.safeParse({ ...event, payload: { ...event.payload, ...change } }).data?.payload;
}

describe("reading an event", () => {
  it("takes the number 1 and the time 0, and nothing below", () => {
    const event = sampleEvent("text");
    expect(SessionEventSchema.safeParse({ ...event, seq: 1, at: 0 }).success).toBe(true);
    expect(SessionEventSchema.safeParse({ ...event, seq: 0 }).success).toBe(false);
    expect(SessionEventSchema.safeParse({ ...event, at: -1 }).success).toBe(false);
  });

  it("forgives what earlier and later Runtimes say", () => {
    const { bundled_server: _, ...request } = sampleEvent("permission_request").payload;
    expect(read("permission_request", { bundled_server: "chrome-devtools" })).toStrictEqual(request);
    expect(read("error", { code: undefined })).toMatchObject({ code: null });
    expect(read("error", { start_reason: "claude_unknown_option" })).toHaveProperty(
      "start_reason",
      "claude_unknown_option",
    );
    expect(read("error", { start_reason: "other" })).not.toHaveProperty("start_reason", "other");
    expect(read("session_title", { title: ` ${"a".repeat(120)} ` })).toEqual({ title: "a".repeat(120) });
  });

  it.each([
    ["session_title", { title: "  " }],
    ["session_title", { title: "a".repeat(121) }],
    ["permission_request", { bundled_server: "other" }],
    ["error", { details: { reason: "other" } }],
    ["retrying", { reason: "provider_capacity", attempt: 3, delay_ms: 100 }],
    ["interrupted", { origin: null }],
    ["question_resolved", { state: "expired", answers: {} }],
    ["question", { questions: [] }],
    ["question", { questions: Array(2).fill(sampleEvent("question").payload.questions[0]) }],
  ] as const)("refuses %s with %j", (type, change) => {
    expect(read(type, change)).toBeUndefined();
  });
});

it("shows the whole input of a tool as far as it is known", () => {
  expect(fullToolInput({ input: "a", input_full: "abc", truncated: true })).toBe("abc…");
  expect(fullToolInput({ input: "a", input_full: "abc" })).toBe("abc");
  expect(fullToolInput({ input: "a", input_full: null, truncated: true })).toBe("a");
});
