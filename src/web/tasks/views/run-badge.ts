import { waitsForPerson } from "@mivo/shared/runtime/session-work";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { digestOf } from "../../needs-you/session-digest";
import { sessionStatusBadge } from "../../needs-you/status-badges";
import { useSessionEvents } from "../../stores/session-events";
import { failureNoticeKey } from "../../stores/session-status";
import { useSessionStatus } from "../../stores/sessions";
import { useFailedHistoryReads, useSessionHistories } from "../../sync/session-histories";
import type { StatusTone } from "../../ui/badge";

interface RunBadge {
  readonly key: MessageKey;
  readonly tone: StatusTone;
}

/**
 * How a coworker's piece of work is going, or what came of it; null while nobody knows. Why a session has failed stands
 * in its events, which are read for it.
 */
export function useRunBadge(sessionId: string | null): RunBadge | null {
  const status = useSessionStatus(sessionId);
  const events = useSessionEvents(status?.state === "failed" ? sessionId : null);
  const missing = status ? failureNoticeKey(status, events) : "";
  useSessionHistories({ statuses: "", histories: "", failures: missing });
  const isUnreadable = useFailedHistoryReads().has(missing);
  if (!status || sessionId === null || (missing !== "" && !isUnreadable)) return null;
  const { lastError } = digestOf(sessionId, events);
  const badge = sessionStatusBadge(status.state, waitsForPerson(status), lastError, status.unfinished);
  if (badge.state === "working") return { key: "skills.runs.running", tone: "working" };
  return badge.state === "stopped" ? { key: "skills.runs.failed", tone: "stopped" } : badge;
}
