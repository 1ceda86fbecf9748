import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import { toolKind } from "@mivo/shared/tools/classify";
import {
  type HelperActivity,
  LEAD_COMMAND_CUE_DELAY_MS,
  pendingToolCalls,
  spokenStepText,
} from "@mivo/shared/voice/chat-progress";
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
  return [
    ...[...statuses.values()].filter(isHelper),
    ...getSessions().filter((entry) => !statuses.has(entry.session_id) && isHelper(entry)),
  ];
}

function stateOf(entry: HelperEntry) {
  const status = getSessionStatus(entry.session_id);
  return helperState(entry.state, Boolean(status?.pending_permission ?? status?.pending_question));
}

export function helperActivity(chatId: string): HelperActivity {
  const states = helpersOf(chatId).map(stateOf);
  return { working: states.includes("working"), approval: states.includes("waiting") };
}

/** Hears of every change of the chat's helpers. */
export function subscribeHelpers(chatId: string, listener: () => void): () => void {
  const stops = [
    subscribeSessionList(listener),
    subscribeSessionStatuses((changed) => {
      const parentIds = sessionIdsOf(chatId);
      if (changed.some((id) => parentIds.includes(getSessionStatus(id)?.parent_session_id ?? ""))) listener();
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** What is worth a word while the chat's answer is awaited. */
export function summarizeHelperWork(chatId: string, activeId: string): readonly ProgressItem[] {
  const items = helpersOf(chatId).flatMap((entry): readonly ProgressItem[] => {
    if (stateOf(entry) !== "working") return [];
    const { session_id: sessionId, harness } = entry;
    const call = getSessionEvents(sessionId).findLast(
      (event) => event.type === "tool_call" && !isCopiedEvent(event),
    );
    const step = call?.type === "tool_call" ? spokenStepText(harness, call.payload.tool) : null;
    if (!call || !step) return [];
    return [{ sessionId, seq: call.seq, at: call.at, readyAt: call.at, helper: true, step }];
  });
  const lead = getSessionStatus(activeId) ?? findSession(activeId);
  if (!lead || !isAtWork(lead.state)) return items;
  const command = pendingToolCalls(getSessionEvents(activeId)).findLast(
    (call) => !isCopiedEvent(call) && toolKind(lead.harness, call.payload.tool) === "runCommand",
  );
  if (!command) return items;
  const { seq, at } = command;
  return [
    ...items,
    {
      sessionId: activeId,
      seq,
      at,
      readyAt: at + LEAD_COMMAND_CUE_DELAY_MS,
      helper: false,
      step: { kind: "runCommand" },
    },
  ];
}
