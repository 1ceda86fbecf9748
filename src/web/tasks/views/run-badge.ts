import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { sessionStatusBadge } from "../../chat/open/needs-you/status-badges";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import type { StatusTone } from "../../ui/badge";

interface RunBadge {
  readonly key: MessageKey;
  readonly tone: StatusTone;
}

/** How a coworker's piece of work is going. `lastError` is the message of the session's last error. */
export function runBadge(
  { state, pending_permission, pending_question }: SessionStatus,
  lastError: string | undefined,
): RunBadge {
  const badge = sessionStatusBadge(state, Boolean(pending_permission ?? pending_question), lastError);
  if (badge.state === "working") return { key: "skills.runs.running", tone: "working" };
  return badge.state === "stopped" ? { key: "skills.runs.failed", tone: "stopped" } : badge;
}
