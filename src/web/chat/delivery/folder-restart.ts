import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { isCwdMissing, type RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { readWorkspaceSkills } from "../../coworkers/start-checks";
import { activeSessionOf, findChat } from "../../stores/records";
import { setSendRecovered } from "../../stores/send-queue";
import { getSessionStatus } from "../../stores/sessions";
import { waitForChatSwitch } from "./continuation/read";
import { movedProjectFolder, newContinuationChoice, startChatContinuation } from "./continuation/start";

/**
 * After a refusal: true where the session's folder is gone and the chat now goes on in the one that its project has
 * moved to. A session never changes its folder, so that takes a new one.
 */
export async function restartInProjectFolder(
  chatId: string,
  session: string,
  client: RuntimeCaller,
  error: RuntimeErrorData,
): Promise<boolean> {
  const chat = findChat(chatId)?.value;
  const status = getSessionStatus(session);
  if (!isCwdMissing(error) || !status || chat?.active_session_id !== session || chat.pending_continuation)
    return false;
  const folder = movedProjectFolder(chat);
  if (folder === null) return false;
  const skills = await readWorkspaceSkills(client, chat.coworker_id, folder);
  if (skills && "skillReadError" in skills) return false;
  const { harness, model } = status;
  await startChatContinuation(
    chatId,
    newContinuationChoice(session, {
      reason: "manual",
      candidate_harnesses: [harness],
      harness,
      model,
      requires: [],
      browser: status.browser === true,
      destination_folder: folder,
    }),
  );
  if (!(await waitForChatSwitch(chatId)) || activeSessionOf(chatId) === session) return false;
  setSendRecovered(chatId, "folder");
  return true;
}
