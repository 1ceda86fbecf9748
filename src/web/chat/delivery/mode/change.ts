import type { Chat } from "@mivo/shared/records/chat";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import { currentRuntime } from "../../../stores/current-runtime";
import { onAppDataReset } from "../../../stores/lifecycle";
import { saveRecord } from "../../../stores/record-write";
import { findChat } from "../../../stores/records";
import { holdUpMessages } from "../../../stores/stops";
import { showErrorToast } from "../../../ui/toasts";
import { chatMode } from "../session-options";
import { ensureModelFitsMode, modelChangeNeeded, waitForSessionStatus } from "./fit-model";
import { setSessionMode } from "./session-mode";

// How freely a chat's coworker may act: saved with the chat, then given to its session, which may be at work.

/** "deferred": it counts from the next message or start on. "gone": the chat is no longer there. */
export type ModeOutcome = "applied" | "deferred" | "failed" | "gone";

/** By chat: the mode that is being saved, and the latest one that is being given to the session. */
const MODE_NOT_READY: RuntimeErrorData = { code: "invalid_state", message: "The chat mode is not ready" };

const modeChangeQueue = new Map<string, Promise<ModeOutcome>>();
/** Another value with each change of the account. */
let generation = {};

onAppDataReset(() => {
  generation = {};
  modeChangeQueue.clear();
});

/** Lets the chat's coworker act as freely as the person wants from now on. */
export async function saveChatMode(chatId: string, mode: SessionMode): Promise<ModeOutcome> {
  const before = findChat(chatId)?.value;
  if (!before) return "gone";
  const next: Chat = { ...before, mode, ...(mode === "yolo" && { yolo_confirmed: true }) };
  const write = saveRecord("chats", chatId, next, before);
  holdUpMessages(
    chatId,
    write.then(() => null),
  );
  if (!(await write)) return "failed";
  const blocked = modelChangeNeeded(chatId, findChat(chatId)?.value ?? before, mode);
  const change = queueModeChange(chatId, mode, before);
  if (!blocked || !isAtWork(blocked.status.state)) return change;
  void change.then((outcome) => {
    if (outcome === "failed") showErrorToast({ key: "settings.saveFailed" });
  });
  return "deferred";
}

/**
 * Gives a chat another model that cannot ask first although the person wants that by now, for all chats; before its next
 * message.
 */
export function fitChatMode(chatId: string): void {
  const chat = findChat(chatId)?.value;
  if (!chat || modeChangeQueue.has(chatId)) return;
  if (modelChangeNeeded(chatId, chat, chatMode(chat))) void queueModeChange(chatId, chatMode(chat), chat);
}

/** Changes of one chat come one after the other, so that the last choice wins. */
function queueModeChange(chatId: string, mode: SessionMode, before: Chat): Promise<ModeOutcome> {
  const earlier = modeChangeQueue.get(chatId);
  const started = generation;
  const change: Promise<ModeOutcome> = Promise.resolve(earlier)
    .then(() => applyChatModeLoop(chatId, mode, before, () => started === generation))
    .catch((error: unknown) => {
      reportHandledError(error, { site: "chat.mode" });
      return "failed" as const;
    })
    .finally(() => {
      if (modeChangeQueue.get(chatId) === change) modeChangeQueue.delete(chatId);
    });
  modeChangeQueue.set(chatId, change);
  holdUpMessages(
    chatId,
    change.then((outcome) => (outcome === "failed" || outcome === "gone" ? MODE_NOT_READY : null)),
  );
  return change;
}

async function applyChatModeLoop(
  chatId: string,
  requested: SessionMode,
  before: Chat,
  isCurrent: () => boolean,
): Promise<ModeOutcome> {
  for (;;) {
    const chat = isCurrent() ? findChat(chatId)?.value : undefined;
    if (!chat) return "gone";
    const mode = chatMode(chat);
    const { active_session_id: session } = chat;
    /** The chat still wants this mode for this session. */
    const modeChangeStillCurrent = () => {
      const now = isCurrent() ? findChat(chatId)?.value : undefined;
      return now !== undefined && now.active_session_id === session && chatMode(now) === mode;
    };
    const blocked = modelChangeNeeded(chatId, chat, mode);
    if (blocked && isAtWork(blocked.status.state)) {
      // The turn under way ends with the model that began it.
      if (!currentRuntime()) return "deferred";
      await waitForSessionStatus(
        session,
        () => modeChangeStillCurrent() && currentRuntime() !== null,
        (status) => !isAtWork(status.state),
      );
      continue;
    }
    const fits = !blocked || (await ensureModelFitsMode(chatId, blocked, mode, modeChangeStillCurrent));
    if (fits && !modeChangeStillCurrent()) continue;
    const outcome = fits ? await setSessionMode(session, mode) : "failed";
    if (!isCurrent()) return "gone";
    const latest = findChat(chatId)?.value;
    if (!latest) return "gone";
    if (!modeChangeStillCurrent()) continue;
    if (outcome === "failed" && latest.mode === requested) {
      const { mode: _, ...rest } = latest;
      const restored = { ...rest, ...(before.mode && { mode: before.mode }) };
      await saveRecord("chats", chatId, restored, latest);
    }
    return outcome;
  }
}
