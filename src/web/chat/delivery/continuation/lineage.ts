import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { ContinuationRequestIdSchema } from "@mivo/shared/runtime/protocol/continuation-start";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import { isMoveUnderWay } from "@mivo/shared/runtime/session-work";
import { z } from "zod";
import { type ContinuationHistory, readLineageHistory } from "../../../stores/continuation-history";
import { refreshChatBinding } from "../../../stores/record-tables";
import { activeSessionOf, findChat } from "../../../stores/records";
import { accept, readContinuation } from "./call";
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
  if (lineage?.root !== chatId) return;
  const { operations } = lineage;
  const committed = operations.filter(({ target_committed }) => target_committed);
  const active = activeSessionOf(chatId);
  if (committed.some(({ session_id }) => session_id === active)) await refreshChatBinding(chatId);
  for (const operation of committed) await accept(chatId, operation);

  const chat = findChat(chatId)?.value;
  const last = operations.findLast(({ session_id }) => session_id === chat?.active_session_id);
  if (!last || last.target_committed) return;
  const isOpen = isMoveUnderWay(last.phase) || last.failure?.uncertain_send === true;
  const known = states.get(chatId)?.operation;
  const awaited =
    chat?.pending_continuation?.request_id ??
    (known?.session_id === chat?.active_session_id ? known?.request_id : undefined);
  if (isOpen && (awaited === undefined || awaited === last.request_id)) await accept(chatId, last);
}

/** A refusal that names the move which is under way. */
export const MovingSchema = z.object({
  session_id: SessionIdSchema,
  request_id: ContinuationRequestIdSchema,
  version: z.int().positive(),
});
const MovedSchema = z.object({ target_session_id: SessionIdSchema });

/** After a refusal: true where it came because the chat goes on in another session, which the page now knows. */
export async function recoverChatLineage(
  id: string,
  sessionId: string,
  client: RuntimeCaller,
  { code, details }: RuntimeErrorData,
): Promise<boolean> {
  const chat = findChat(id);
  if (code !== "invalid_state" || !chat?.value.session_ids.includes(sessionId)) return false;
  const moving = MovingSchema.safeParse(details).data;
  const isMoving = moving?.session_id === sessionId;
  if (!isMoving && !MovedSchema.safeParse(details).success) return false;
  if (isMoving) {
    const known = await readContinuation(client, moving);
    const pending = findChat(chat.id)?.value.pending_continuation;
    if (known.ok && known.data.phase === "complete") await refreshChatBinding(chat.id);
    else if (known.ok && (!pending || pending.request_id === moving.request_id))
      await accept(chat.id, known.data);
  }
  if (activeSessionOf(chat.id) === sessionId) await repairChatLineage(chat.id, client);
  return activeSessionOf(chat.id) !== sessionId;
}
