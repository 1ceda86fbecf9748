/*
 * Checks four rules about moves against one table. Each row gives a chat, the state of its move
 * and the names of the rules that hold, so that a change to one rule shows beside what the others
 * say of the same case.
 */
import type { Chat } from "@mivo/shared/records/chat";
import { expect, it } from "vitest";
import {
  blocksWork,
  canChooseChatContinuation,
  canKeepCurrentApp,
  continuationAllowsReplacement,
} from "./rules";
import { type ChatContinuationState, type ContinuationOperation, IDLE } from "./store";

const CHAT = { active_session_id: "ses_1", pending_continuation: null };
/**
 * The rules read no more of a pending move than these two ids, hence the cast.
 */
const PENDING = {
  ...CHAT,
  pending_continuation: { session_id: "ses_1", request_id: "r" },
} as unknown as Pick<Chat, "active_session_id" | "pending_continuation">;
const ERROR = { code: "harness_error", message: "" } as const;

function stateOf(
  phase: ContinuationOperation["phase"] | null,
  more: Partial<ChatContinuationState> = {},
  operation: Partial<ContinuationOperation> = {},
): ChatContinuationState {
  // By default the move leaves the chat's active session by the person's own choice; rows change
  // only what matters to them.
  const known = {
    session_id: "ses_1",
    target_session_id: "ses_2",
    reason: "manual",
    failure: null,
    ...operation,
  };
  return {
    ...IDLE,
    operation: phase && ({ ...known, phase } as ContinuationOperation),
    ...more,
  };
}
const uncertain = { failure: { uncertain_send: true } } as Partial<ContinuationOperation>;

// Two rows show how the rules part. After an uncertain send, replacing is barred, but choosing
// still holds through its second way, as nothing is pending and the failed move is of the active
// session. The quota row loses only "keep", which needs a manual reason.
it.each<[string, typeof CHAT | typeof PENDING, ChatContinuationState | null, string]>([
  ["a chat at rest", CHAT, null, ""],
  ["a request that nobody has answered", PENDING, null, "blocks"],
  ["a move under way", CHAT, stateOf("compacting"), "blocks"],
  [
    "a move of a session that the chat has left",
    CHAT,
    stateOf("failed", {}, { session_id: "ses_0" }),
    "replace choose keep",
  ],
  ["a failed choice", PENDING, stateOf("failed"), "blocks replace choose keep"],
  [
    "a failed move after a usage limit",
    PENDING,
    stateOf("failed", {}, { reason: "quota" }),
    "blocks replace choose",
  ],
  ["one that is tried again", PENDING, stateOf("failed", { retrying: true }), "blocks"],
  ["one that may have sent a message", CHAT, stateOf("failed", {}, uncertain), "blocks choose"],
  ["a cancelled move", CHAT, stateOf("cancelled"), "choose"],
  ["a move that the chat has yet to follow", CHAT, stateOf("complete", { error: ERROR }), "blocks"],
])(
  "knows of %s what it keeps from being done, and what the person can do",
  (_case, chat, state, expected) => {
    const facts = {
      blocks: blocksWork(chat, state),
      replace: continuationAllowsReplacement(state),
      choose: canChooseChatContinuation(chat, state),
      keep: canKeepCurrentApp(state),
    };
    // Keeps the order of the facts above, so the expected words must be in that order too.
    const holding = Object.entries(facts).flatMap(([name, holds]) => (holds ? name : []));
    expect(holding.join(" ")).toBe(expected);
  },
);
