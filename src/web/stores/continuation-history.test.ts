import { createHash } from "node:crypto";
import { callerOver, type RuntimeConnection } from "@mivo/shared/runtime/calling/call";
import { beforeEach, expect, it, vi } from "vitest";
import { readContinuationHistory, readLineageHistory } from "./continuation-history";

const ROOT = "ses_0192f3a1-7c4e-7abc-8def-000000000001";
const NEXT = "ses_0192f3a1-7c4e-7abc-8def-000000000002";

const segment = (session_id: string, through_seq = 9, opener_seq: number | null = null) => ({
  kind: "segment",
  session_id,
  through_seq,
  opener_seq,
  complete_from_start: true,
});

/** The event of a reply, cut into pieces at these characters of its payload. */
function fragments(session_id: string, seq: number, text: string, ...cuts: number[]) {
  const json = JSON.stringify({ text });
  const whole = {
    payload_bytes: Buffer.byteLength(json),
    payload_sha256: createHash("sha256").update(json).digest("hex"),
  };
  return [0, ...cuts].map((start, index) => ({
    kind: "event",
    session_id,
    seq,
    at: seq,
    type: "text",
    payload_offset: Buffer.byteLength(json.slice(0, start)),
    ...whole,
    payload_json: json.slice(start, cuts[index]),
  }));
}

const page = (entries: readonly unknown[], next_cursor: string | null = null, root_session_id = ROOT) => ({
  root_session_id,
  entries,
  next_cursor,
});

const callTool = vi.fn<RuntimeConnection["callTool"]>();
const tools = callerOver({ callTool });
beforeEach(() => {
  callTool.mockReset();
});
const answerWith = (...pages: readonly unknown[]) => {
  for (const structuredContent of pages) callTool.mockResolvedValueOnce({ structuredContent });
};

it("puts events together from pieces, also over pages", async () => {
  const [first, ...rest] = fragments(ROOT, 2, "Grüße, in drei Teilen", 8, 20);
  answerWith(
    page([segment(ROOT), ...fragments(ROOT, 1, "one"), first], "next"),
    page([...rest, segment(NEXT, 9, 1), ...fragments(NEXT, 2, "two")]),
  );
  const answer = await readContinuationHistory(tools, ROOT);
  const history = answer.ok ? answer.data : undefined;
  expect(history).toMatchObject({ root: ROOT, segments: [{ session_id: ROOT }, { session_id: NEXT }] });
  const texts = [...(history?.logs ?? [])].map(([id, events]) => [
    id,
    events.map((event) => event.type === "text" && event.payload.text),
  ]);
  expect(texts).toEqual([
    [ROOT, ["one", "Grüße, in drei Teilen"]],
    [NEXT, ["two"]],
  ]);
  expect(callTool.mock.calls[1]?.[0].arguments).toMatchObject({ session_id: ROOT, cursor: "next" });
});

const [half, otherHalf] = fragments(ROOT, 2, "in two parts", 8);
const [whole] = fragments(ROOT, 2, "whole");

it.each<[string, readonly unknown[]]>([
  ["History root changed", [page([], "next"), page([], null, NEXT)]],
  ["Repeated history cursor", [page([], "next"), page([], "next")]],
  ["Duplicate history segment", [page([segment(ROOT), segment(ROOT)])]],
  ["Missing history fragment", [page([segment(ROOT), otherHalf])]],
  ["Invalid history fragment", [page([segment(ROOT), half, { ...otherHalf, payload_offset: 9 }])]],
  ["Incomplete history payload", [page([segment(ROOT), half])]],
  ["Incomplete history payload", [page([segment(ROOT), half, segment(NEXT)])]],
  ["History payload overflow", [page([segment(ROOT), { ...whole, payload_bytes: 3 }])]],
  [
    "History payload integrity failure",
    [page([segment(ROOT), { ...whole, payload_sha256: "0".repeat(64) }])],
  ],
  ["Invalid history boundary", [page([segment(ROOT, 1), whole])]],
  ["Invalid history boundary", [page([segment(ROOT, 9, 2), whole])]],
  ["Invalid history boundary", [page([segment(NEXT), whole])]],
])("refuses a history that does not add up: %s (%#)", async (message, pages) => {
  answerWith(...pages);
  await expect(readContinuationHistory(tools, ROOT)).rejects.toThrow(message);
});

it("asks once more where the Runtime had to prepare the history", async () => {
  const refusal = { code: "invalid_state", message: "Preparing" };
  callTool.mockResolvedValue({
    isError: true,
    structuredContent: refusal,
    content: [{ type: "text", text: JSON.stringify(refusal) }],
  });
  const answer = await readLineageHistory(tools, ROOT);
  expect(answer).toMatchObject({ ok: false, error: { code: "invalid_state" } });
  expect(callTool).toHaveBeenCalledTimes(2);
});
