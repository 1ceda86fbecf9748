import type { ChatTraceAttributes } from "@mivo/shared/report/telemetry";
import { useMemo } from "react";
import { useStore } from "../../hooks/use-store";
import { savedRecordsShownStore } from "../../stores/saved-records";
import { getSessionEvents, useHasSessionEvents } from "../../stores/session-events";
import {
  type HistorySource,
  type OlderHistory,
  useHistory,
  useHistoryLoadStates,
  useHistorySource,
  useOlderHistory,
} from "../../stores/session-history";
import { useChatOpenTrace } from "../../telemetry/traces";
import { useReadOnly } from "../../ui/read-only";

/** How far a chat's history is in this page. */
export interface ChatHistoryState {
  /** The Runtime has told it, so the person can answer. */
  readonly ready: boolean;
  /** There is one, and nothing of it has come yet: what the chat's state means cannot be said. */
  readonly unread: boolean;
  readonly loading: boolean;
  /** The session whose history could not be read. */
  readonly failed: string | null;
  /** Its beginning was not kept. */
  readonly missing: boolean;
  /** There while its beginning is still to come. */
  readonly older: OlderHistory | undefined;
}

export function useChatHistoryState(
  chatId: string,
  activeId: string,
  sessionIds: readonly string[],
  /** When something last happened in the active session; null when nothing has. */
  lastEventAt: number | null,
): ChatHistoryState {
  const isReadOnly = useReadOnly();
  const isCopyShown = useStore(savedRecordsShownStore);
  const historySource = useHistorySource(activeId);
  const source = historySource?.source;
  const history = useHistory(chatId);
  const missing = history?.segments.some(({ complete_from_start }) => !complete_from_start) ?? false;
  const states = useHistoryLoadStates(sessionIds);
  const failed = sessionIds[states.indexOf("failed")] ?? null;
  const loading = failed === null && states.includes("loading");
  useOpeningTrace(activeId, historySource, failed !== null);
  const unread = !useHasSessionEvents(activeId) && source === undefined && lastEventAt !== null;
  const ready = !isReadOnly && !unread && (source === "network" || (source !== "copy" && !isCopyShown));
  const older = useOlderHistory(activeId);
  return useMemo(
    () => ({ ready, unread, loading, failed, missing, older }),
    [ready, unread, loading, failed, missing, older],
  );
}

/** Measures until there is something of the chat to read. */
function useOpeningTrace(sessionId: string, source: HistorySource | undefined, hasFailed: boolean): void {
  const outcome = useMemo((): ChatTraceAttributes | null => {
    if (hasFailed) return { outcome: "error", source: "network" };
    if (!source) return null;
    const { firstSeq = 0, throughSeq } = source;
    const messages = getSessionEvents(sessionId)
      .slice()
      .filter(
        ({ type, seq }) =>
          (type === "text" || type === "user_message") && seq >= firstSeq && seq <= throughSeq,
      );
    return { outcome: "ok", source: source.source, message_count: messages.length };
  }, [sessionId, source, hasFailed]);
  useChatOpenTrace(sessionId, outcome);
}
