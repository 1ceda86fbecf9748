/*
 * Runs moves of a chat against live stores and a Runtime, and reads the stores to see which
 * session got which message. Each test has a chat of its own whose first session is done, while
 * the stores, the Runtime and the following of moves last for the whole file. A test begins a move
 * with switchChatEngine, disturbs it by a message, a stop or a kill, and then waits for the
 * sessions to show the outcome. What one test does to the shared Runtime is still there for the
 * next.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { startLiveChat } from "../../../../../e2e/live-chat";
import { type LiveStores, startLiveStores } from "../../../../../e2e/live-stores";
import { currentRuntime } from "../../../stores/current-runtime";
import { createMessage } from "../../../stores/message";
import { activeSessionOf, findChat } from "../../../stores/records";
import { getSendQueue } from "../../../stores/send-queue";
import { getSessionEvents } from "../../../stores/session-events";
import { getSessionStatus } from "../../../stores/sessions";
import { focusChat } from "../../../sync/session-follower";
import { sendToChat } from "../attempt";
import { stopChat } from "../stop";
import { switchChatEngine } from "./choose";
import { followContinuations } from "./read";
import { continuationBlocksWork } from "./rules";
import { retryChatContinuation } from "./start";
import { states } from "./store";
import { firstDeliveryHandoffs } from "./under-way";

let stores: LiveStores;
let stopFollowing: () => void;
let chatId: string;

beforeAll(async () => {
  stores = await startLiveStores({ coworker: "Ada" });
  stopFollowing = followContinuations();
});
afterAll(async () => {
  stopFollowing();
  await stores.stop();
});

beforeEach(async () => {
  // The session has to be at rest first, or a move would wait for its turn to end and the phases
  // would come at other times.
  chatId = await startLiveChat();
  await vi.waitFor(() => expect(getSessionStatus(chatId)?.state).toBe("done"));
});

/**
 * Asks the session that is active at the time of the call, so the answer changes once the chat has
 * moved.
 */
const harness = () => getSessionStatus(activeSessionOf(chatId))?.harness;
const sessions = () => findChat(chatId)?.value.session_ids ?? [];
/**
 * One list of sent texts for each session, in the order of the chat's sessions. [[], ["say more"]]
 * thus means that the first session got nothing by sending and the second got the message once.
 */
const receivedBySession = () =>
  sessions().map((id) =>
    Array.from(getSessionEvents(id)).flatMap((event) =>
      event.type === "user_message" && event.payload.source === "send" ? event.payload.text : [],
    ),
  );

it("goes on in another AI app, with a message that the person sent meanwhile", async () => {
  const switching = switchChatEngine(chatId, { harness: "codex", model: null });
  // The move is not awaited yet, so that the message below is written while the chat is still
  // blocked.
  await vi.waitFor(() => expect(continuationBlocksWork(chatId)).toBe(true));
  expect(await sendToChat(chatId, createMessage("say more"))).toEqual({ ok: true });
  await switching;
  focusChat(chatId);
  await vi.waitFor(() => expect(receivedBySession()).toEqual([[], ["say more"]]));
  expect(harness()).toBe("codex");
  expect(continuationBlocksWork(chatId)).toBe(false);
});

it("stays where it is when the person stops the move, and takes messages again", async () => {
  await sendToChat(chatId, createMessage("wait"));
  await vi.waitFor(() => expect(getSessionStatus(chatId)?.state).toBe("running"));
  await switchChatEngine(chatId, { harness: "codex", model: null });
  // The running turn holds the move at this phase, which leaves time to stop it before there is a
  // second session.
  expect(states.get(chatId)?.operation?.phase).toBe("waiting");
  expect(await stopChat(chatId, undefined, "person")).toEqual({ ok: true });
  expect(findChat(chatId)?.value.pending_continuation).toBeNull();
  expect(await sendToChat(chatId, createMessage("say more"))).toEqual({ ok: true });
  // A single list shows that no second session came of the stopped move.
  await vi.waitFor(() => expect(receivedBySession()).toEqual([["wait", "say more"]]));
});

/** As the session's events tell it, which come at once. */
const phases = () =>
  Array.from(getSessionEvents(chatId)).flatMap((event) =>
    event.type === "continuation_changed" ? event.payload.phase : [],
  );

// Each row has a check that is repeated until it holds, and the Runtime is killed right then. The
// first looks at the window's own state, which blocks as soon as the start is set up; the others
// look at events of the session that the chat leaves.
it.each([
  ["before it has heard of it", () => expect(continuationBlocksWork(chatId)).toBe(true)],
  ["while the hand-off is written", () => expect(phases()).toContain("compacting")],
  ["while the next AI app starts", () => expect(phases()).toContain("continuing")],
])("moves once when the Runtime is killed %s, and loses nothing", async (_when, hasComeSoFar) => {
  const switching = switchChatEngine(chatId, { harness: "codex", model: null });
  await vi.waitFor(hasComeSoFar);
  stores.runtime().kill();
  await switching;
  // Whatever the Runtime had heard of it, the chat knows that it was to move.
  await vi.waitFor(async () => {
    // A kill may leave an error or a refusal behind, which polling alone does not get over. The
    // retry waits for a Runtime to be there again, since it does nothing without one.
    const { error, refusal } = states.get(chatId) ?? {};
    if ((error || refusal) && currentRuntime()) await retryChatContinuation(chatId);
    // Three sessions would fail here as well as one, so this also shows that the retries did not
    // move the chat twice.
    expect(sessions()).toHaveLength(2);
  });
  // Sending may be turned down for a while, so it is tried until it is taken; the last check then
  // finds the text only once.
  await vi.waitFor(async () =>
    expect(await sendToChat(chatId, createMessage("say more"))).toEqual({ ok: true }),
  );
  focusChat(chatId);
  await vi.waitFor(() => expect(receivedBySession()).toEqual([[], ["say more"]]));
});

// Leaves the AI app without quota.
it("gives a first message that waits for quota to another AI app, which shows meanwhile", async () => {
  await sendToChat(chatId, createMessage("limit 60 minutes"));
  await vi.waitFor(() =>
    expect(getSessionEvents(chatId).findLast(({ type }) => type === "rate_limited")).toBeDefined(),
  );
  // The first message of the other chat is already delivered, so only a new chat can have one that
  // waits.
  const held = await startLiveChat();
  await vi.waitFor(() => expect(findChat(held)?.value.first_delivery_state).toBe("quota"));
  const handoff = switchChatEngine(held, { harness: "codex", model: null });
  // Needs no waiting: the handoff is noted before switchChatEngine comes to its first await.
  expect(firstDeliveryHandoffs.get(held)).toBe("codex");
  // The second comes too late, which is nothing that went wrong.
  await Promise.all([handoff, switchChatEngine(held, { harness: "codex", model: null })]);
  // The late call may end in invalid_state, which handOffFirstMessage does not report.
  expect(getSendQueue(held).failure).toBeNull();
  expect(firstDeliveryHandoffs.get(held)).toBeUndefined();
  await vi.waitFor(() => expect(getSessionStatus(held)).toMatchObject({ harness: "codex", state: "done" }));
});
