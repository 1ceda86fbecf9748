/*
 * Finds the helper sessions of a chat and sums up what they do for a call. A helper is a session
 * whose parent is one of the chat's own sessions. helperActivity answers whether any works or
 * waits, subscribeHelpers tells when to ask again, and summarizeHelperWork collects the latest
 * tool calls for progressOf. Nothing is cached here: each call reads the stores afresh.
 */
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { isAtWork, waitsForPerson } from "@mivo/shared/runtime/session-work";
import { joinStops } from "@mivo/shared/stores/join-stops";
import { type HelperActivity, pendingToolCalls, progressOf } from "@mivo/shared/voice/chat-progress";
import type { ProgressItem } from "@mivo/shared/voice/cues";
import { findChat } from "../../../stores/records";
import { getSessionEvents, isCopiedEvent } from "../../../stores/session-events";
import {
  findSession,
  getSessionStatus,
  getSessionStatuses,
  getSessions,
  subscribeSessionList,
  subscribeSessionStatuses,
} from "../../../stores/sessions";
import { chatSessionIds } from "../../open/view-source";
import { helperState } from "../../transcript/helpers";

// What the helpers of a chat do, as a call tells of it.

type HelperEntry = SessionListEntry | SessionStatus;

const sessionIdsOf = (chatId: string) => chatSessionIds(findChat(chatId)?.value, chatId);

function helpersOf(chatId: string): readonly HelperEntry[] {
  const parentIds = sessionIdsOf(chatId);
  const statuses = getSessionStatuses();
  const isHelper = ({ parent_session_id: parent }: HelperEntry) =>
    parent !== null && parentIds.includes(parent);
  // A session may be in both stores, and its status wins over its list entry. With statuses for b
  // and list entries for b and c, the result is b from the statuses and c from the list, so no
  // helper is told of twice.
  return [
    ...[...statuses.values()].filter(isHelper),
    ...getSessions().filter((entry) => !statuses.has(entry.session_id) && isHelper(entry)),
  ];
}

const stateOf = ({ session_id: id, state }: HelperEntry) =>
  helperState(state, waitsForPerson(getSessionStatus(id)));

/**
 * Both can be true at once, when one helper works while another waits for approval. Without
 * helpers both are false.
 */
export function helperActivity(chatId: string): HelperActivity {
  const states = helpersOf(chatId).map(stateOf);
  return { working: states.includes("working"), approval: states.includes("waiting") };
}

/** Hears of every change of the chat's helpers. */
export function subscribeHelpers(chatId: string, listener: () => void): () => void {
  const stops = [
    subscribeSessionList(listener),
    subscribeSessionStatuses((changed) => {
      // Looked up at each change rather than once on subscribing, since the chat's sessions may be
      // different by then. Changes of the session list are passed on without this filter.
      const parentIds = sessionIdsOf(chatId);
      if (changed.some((id) => parentIds.includes(getSessionStatus(id)?.parent_session_id ?? ""))) listener();
    }),
  ];
  return joinStops(stops);
}

/** What is worth a word while the chat's answer is awaited. */
export function summarizeHelperWork(chatId: string, activeId: string): readonly ProgressItem[] {
  // A copied event repeats an earlier one, so it is no news.
  const isNewCall = (event: SessionEvent) => event.type === "tool_call" && !isCopiedEvent(event);
  const helpers = helpersOf(chatId)
    .filter((entry) => stateOf(entry) === "working")
    .map(({ session_id: sessionId, harness }) => {
      const call = getSessionEvents(sessionId).findLast(isNewCall);
      // A helper that has not called a tool yet stays in the list without a call. The repeated
      // check of the type narrows it for the compiler, as isNewCall returns a plain boolean.
      return { sessionId, harness, call: call?.type === "tool_call" ? call : undefined };
    });
  const lead = getSessionStatus(activeId) ?? findSession(activeId);
  // Once the lead session is no longer at work, its unanswered calls are not reported as pending.
  const pending = isAtWork(lead?.state) ? pendingToolCalls(getSessionEvents(activeId)).filter(isNewCall) : [];
  return progressOf(helpers, { sessionId: activeId, harness: lead?.harness ?? "", pending });
}
