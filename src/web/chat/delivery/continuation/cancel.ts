import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { ContinuationStatus } from "@mivo/shared/runtime/protocol/continuation-status";
import { currentRuntime } from "../../../stores/current-runtime";
import { refreshChatBinding } from "../../../stores/record-tables";
import { findChat } from "../../../stores/records";
import { accept, call, refused } from "./call";
import { savePending } from "./pending";
import { rememberStart } from "./remembered";
import { type ContinuationKey, canKeepCurrentApp } from "./rules";
import { exclusive, exclusiveRun, releaseSettledIntent, states, update } from "./store";

const MAX_READS = 3;

/** Leaves the chat where it is. */
export async function mutateChatContinuation(chatId: string, action: "cancel"): Promise<void> {
  update(chatId, { cancelling: true });
  await exclusive(`${chatId}:${action}`, () => cancel(chatId), chatId);
}

async function cancel(chatId: string): Promise<void> {
  const client = currentRuntime();
  const known = states.get(chatId)?.operation;
  const key = known ?? findChat(chatId)?.value.pending_continuation;
  if (!client || !key) return update(chatId, { cancelling: false });
  let version = known?.version;
  if (version === undefined) {
    const read = await call(client, { ...key, action: "read" });
    if (read.ok) {
      version = read.data.version;
    } else if (read.error.code === "invalid_params" && !states.get(chatId)?.starting) {
      // The Runtime has never heard of it, so only the chat has to forget it.
      return forget(chatId);
    } else {
      return update(chatId, { error: read.error, cancelling: false });
    }
  }
  const result = await askToCancel(client, key, version);
  if (result.ok) return accept(chatId, result.data);
  update(chatId, { cancelling: false });
  await refused(chatId, client, result.error);
}

const isSettled = ({ cancel_requested, phase }: ContinuationStatus): boolean =>
  cancel_requested || phase === "complete" || phase === "cancelled";

async function askToCancel(client: RuntimeCaller, key: ContinuationKey, if_version: number) {
  let result = await call(client, { ...key, action: "cancel", if_version });
  // It went on meanwhile.
  if (result.ok && !isSettled(result.data))
    result = await call(client, { ...key, action: "cancel", if_version: result.data.version });
  for (let reads = 0; reads < MAX_READS && result.ok && isEnding(result.data); reads += 1)
    result = await call(client, { ...key, action: "read" });
  return result;
}

const isEnding = ({ cancel_requested, phase }: ContinuationStatus): boolean =>
  cancel_requested && (phase === "waiting" || phase === "preparing" || phase === "failed");

/** Takes the request for a move back that has led to nothing. */
async function forget(chatId: string): Promise<void> {
  await refreshChatBinding(chatId);
  await savePending(chatId, null);
  rememberStart(chatId, null);
  update(chatId, { cancelling: false });
  releaseSettledIntent(chatId);
}

/** Drops a choice of the person's that went wrong, so that the chat goes on as it was. */
export async function keepCurrentChatApp(chatId: string): Promise<void> {
  if (!canKeepCurrentApp(states.get(chatId))) return;
  await exclusiveRun(chatId);
  if (!canKeepCurrentApp(states.get(chatId))) return;
  await exclusive(chatId, async () => {
    if (!(await savePending(chatId, null))) return;
    rememberStart(chatId, null);
    states.set(chatId, undefined);
  });
}
