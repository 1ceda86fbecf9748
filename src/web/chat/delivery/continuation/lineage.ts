/*
 * Brings what the window knows of a chat's moves in line with the history of its sessions.
 * Committed moves are accepted first, as they may change the active session; only then is the last
 * move of that session looked at, and accepted if it is still open and is the one awaited.
 */
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { isMoveUnderWay } from "@mivo/shared/runtime/session-work";
import { type ContinuationHistory, readLineageHistory } from "../../../stores/continuation-history";
import { refreshChatBinding } from "../../../stores/record-tables";
import { activeSessionOf, findChat } from "../../../stores/records";
import { accept } from "./call";
import { states } from "./store";

type Lineage = Pick<ContinuationHistory, "root" | "operations">;

/** Takes over what the chat's history tells of its moves, which this window may have missed. */
export async function repairChatLineage(
  chatId: string,
  client: RuntimeCaller,
  given?: Lineage,
): Promise<void> {
  const read = given ? null : await readLineageHistory(client, chatId);
  const lineage = given ?? (read?.ok ? read.data : null);
  // Also ends here when the history could not be read.
  if (lineage?.root !== chatId) return;
  const { operations } = lineage;
  const committed = operations.filter(({ target_committed }) => target_committed);
  const active = activeSessionOf(chatId);
  // A committed move away from the active session means that the stored chat is behind.
  if (committed.some(({ session_id }) => session_id === active)) await refreshChatBinding(chatId);
  for (const operation of committed) await accept(chatId, operation);

  // Read anew, since the steps above may have changed it.
  const chat = findChat(chatId)?.value;
  const last = operations.findLast(({ session_id }) => session_id === chat?.active_session_id);
  if (!last || last.target_committed) return;
  const isOpen = isMoveUnderWay(last.phase) || last.failure?.uncertain_send === true;
  const known = states.get(chatId)?.operation;
  // With "r2" pending, a last move "r1" is passed over; with nothing awaited, any open one is
  // taken.
  const awaited =
    chat?.pending_continuation?.request_id ??
    (known?.session_id === chat?.active_session_id ? known?.request_id : undefined);
  if (isOpen && (awaited === undefined || awaited === last.request_id)) await accept(chatId, last);
}
