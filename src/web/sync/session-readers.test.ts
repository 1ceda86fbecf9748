/*
 * Tests the session readers through a caller over a mocked `callTool`, with a bridge that answers
 * requests for saved events from `copied`. Each test scripts the Runtime's answers, then checks
 * what came back and how often, or from which number on, the Runtime was asked.
 */
import { callerOver, type RuntimeConnection } from "@mivo/shared/runtime/calling/call";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { setBridgeSource } from "../device/bridge";
import { testPage } from "../device/testing";
import { hasPendingInteraction, resetPendingInteractions } from "../stores/session-messages";
import {
  listAllRuntimeSessions,
  readMessagesToCopy,
  readSessionEvents,
  reloadFailedSessions,
} from "./session-readers";

const callTool = vi.fn<RuntimeConnection["callTool"]>();
const tools = callerOver({ callTool });
let copied: unknown;

beforeEach(() => {
  testPage();
  copied = undefined;
  setBridgeSource({
    features: {},
    localCopy: async (request: { readonly op: string }) => (request.op === "events" ? copied : undefined),
  } as never);
  resetPendingInteractions();
  callTool.mockReset();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const text = (seq: number) => ({ type: "text", seq, at: 0, payload: { text: "" } });

// The last column is the number to go on from. In 1, 2, 3 each number is its index plus one, so
// reading starts after 3; in 1, 2, 4 the 4 stands where 3 belongs, so the whole copy is left out
// and reading starts at 0.
it.each([
  ["whole", [1, 2, 3], 3],
  ["with a gap", [1, 2, 4], 0],
])("goes on from events that were saved %s", async (_case, saved, since) => {
  copied = saved.map(text);
  // The second page holds one event that only a newer version understands.
  const pages = [
    { events: [text(since + 1)], next_seq: since + 1 },
    { events: [{ ...text(since + 2), type: "from_the_future" }], next_seq: since + 2 },
    { events: [text(since + 3)], next_seq: since + 3 },
    { events: [], next_seq: since + 3 },
  ];
  for (const structuredContent of pages) callTool.mockResolvedValueOnce({ structuredContent });
  const answer = await readSessionEvents(tools, "s");
  const read = answer.ok ? answer.data.map(({ seq }) => seq) : [];
  // With a whole copy this is 1, 2, 3, 4, 6. Event 5 is dropped, but its page still moves
  // `next_seq` on, so the page after it is read.
  expect(read).toEqual([...saved.slice(0, since), since + 1, since + 3]);
  expect(callTool.mock.calls[0]?.[0].arguments).toMatchObject({ since_seq: since });
});

it("ends the list of sessions where the Runtime repeats itself", async () => {
  const next_before = "ses_0192f3a1-7c4e-7abc-8def-000000000001";
  // Each page names the same next one. The first call notes it, the second finds it noted and ends
  // the loop, hence two calls.
  callTool.mockResolvedValue({ structuredContent: { sessions: [], next_before } });
  expect(await listAllRuntimeSessions(tools)).toEqual({ ok: true, data: [] });
  expect(callTool).toHaveBeenCalledTimes(2);
});

it("reads six failed sessions at a time, and tells of them in their order", async () => {
  const asked: string[] = [];
  const answers: (() => void)[] = [];
  callTool.mockImplementation(async ({ arguments: args }) => {
    const since = Number(args.since_seq);
    // Only the first page of a session waits for the test. The follow-up from 1 gets `next_seq` 1,
    // which ends that session's read.
    if (since === 0) {
      asked.push(String(args.session_id));
      await new Promise<void>((resolve) => answers.push(resolve));
    }
    return { structuredContent: { events: since === 0 ? [text(1)] : [], next_seq: 1 } };
  });
  const sessions = ["a", "b", "c", "d", "e", "f", "g"].map((session_id) => ({
    session_id,
    state: "failed" as const,
  }));
  const told: string[] = [];
  const done = reloadFailedSessions(
    tools,
    [{ session_id: "fine", state: "done" }, ...sessions],
    () => true,
    (id) => told.push(id),
  );
  await vi.waitFor(() => expect(asked).toHaveLength(6));
  // Letting "d" finish frees one of the six readers, which then takes "g".
  answers[3]?.();
  await vi.waitFor(() => expect(asked).toHaveLength(7));
  // The rest finish from last to first, yet the events are told in list order, because they are
  // handed over only after all reads are done. Resolving "d" a second time does nothing.
  for (const answer of answers.toReversed()) answer();
  await done;
  expect(told.join("")).toBe("abcdefg");
});

it("leaves a message that cannot be read alone for longer and longer", async () => {
  // Only the clock is faked, so promises settle as usual and time moves just where the loop sets
  // it.
  vi.useFakeTimers({ now: 0, toFake: ["Date"] });
  const id = "msg_0192f3a1-7c4e-7abc-8def-000000000001";
  callTool.mockResolvedValue({ isError: true });
  const triedAt: number[] = [];
  for (let second = 0; second <= 8; second += 0.5) {
    vi.setSystemTime(second * 1000);
    const before = callTool.mock.calls.length;
    // The second read starts while the first still holds the id in `beingRead`, so a step makes
    // one call at most.
    await Promise.all([readMessagesToCopy(tools, [id]), readMessagesToCopy(tools, [id])]);
    if (callTool.mock.calls.length > before) triedAt.push(second);
    expect(callTool.mock.calls.length - before).toBeLessThan(2);
  }
  // The waits after each failure are 1, 2 and 4 seconds: 0 + 1 = 1, 1 + 2 = 3, 3 + 4 = 7.
  expect(triedAt).toEqual([0, 1, 3, 7]);
  expect(hasPendingInteraction(id)).toBe(false);
});
