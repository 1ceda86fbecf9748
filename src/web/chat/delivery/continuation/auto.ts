import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { refreshHarnesses } from "../../../engines/apps/harness-refresher";
import { accountStore } from "../../../stores/account";
import { hasCurrentAppApi } from "../../../stores/connection";
import { currentRuntime } from "../../../stores/current-runtime";
import { getHarnesses } from "../../../stores/harnesses";
import { activeSessionOf } from "../../../stores/records";
import { getSessionStatus } from "../../../stores/sessions";
import { readSessionStatus } from "../status-check";
import { waitForChatSwitch } from "./read";
import { continuationBlocksWork } from "./rules";
import { newContinuationChoice, startChatContinuation } from "./start";

const AUTO_CONTINUE_CANDIDATE_LIMIT = 32;

/** "unavailable": the chat's AI app was removed, and no other one can take over. */
type AutoContinueOutcome = "current" | "continued" | "blocked" | "unavailable";

/** Before a message: moves a chat whose AI app the person has removed to another one. */
export async function autoContinueCheck(chatId: string): Promise<AutoContinueOutcome> {
  const client = currentRuntime();
  const account = accountStore.getSnapshot().account;
  const session = activeSessionOf(chatId);
  const harness = getSessionStatus(session)?.harness;
  // The list of AI apps says so first, which saves nearly all messages the question.
  const isThere = getHarnesses().some(({ id, added }) => id === harness && added !== false);
  if (!hasCurrentAppApi() || !client || !account || isThere) return "current";

  const status = await readSessionStatus(client, session);
  if (currentRuntime() !== client || accountStore.getSnapshot().account !== account) return "blocked";
  if (activeSessionOf(chatId) !== session) return "continued";
  if (continuationBlocksWork(chatId)) return (await waitForChatSwitch(chatId)) ? "continued" : "blocked";
  return status.ok && status.data.auto_continue ? moveOn(chatId, session, status.data) : "current";
}

async function moveOn(
  chatId: string,
  session_id: string,
  status: SessionStatus,
): Promise<AutoContinueOutcome> {
  if (getHarnesses().length === 0) await refreshHarnesses();
  const candidates = getHarnesses()
    .filter(({ added, routing_reason }) => added && routing_reason === "eligible")
    .map(({ id }) => id)
    .slice(0, AUTO_CONTINUE_CANDIDATE_LIMIT);
  if (candidates.length === 0) return "unavailable";
  await startChatContinuation(
    chatId,
    newContinuationChoice(session_id, {
      reason: "removed",
      candidate_harnesses: candidates,
      harness: null,
      model: null,
      requires: ["code"],
      browser: status.browser === true,
    }),
  );
  const hasMoved = await waitForChatSwitch(chatId);
  return hasMoved && activeSessionOf(chatId) !== session_id ? "continued" : "blocked";
}
