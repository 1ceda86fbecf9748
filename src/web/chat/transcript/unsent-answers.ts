import { chatDraftKey } from "@mivo/shared/records/draft";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { joinTexts } from "../../stores/draft";
import { currentDraft, setDraftText } from "../../stores/drafts";
import { createKeyedStore } from "../../stores/keyed-store";
import { onAppDataReset } from "../../stores/lifecycle";
import { findChat } from "../../stores/records";
import { onNewSessionEvents } from "../../stores/session-events";
import { anyAncestor, parentOfSession } from "../../stores/session-parents";
import type { QuestionDraft } from "./questions/answers";

// What the person has begun to answer, by request. It outlives the request's card, which goes whenever it is out of sight.
// Once nobody waits for the answer any more, its words go to the message box.

/** What to do instead of what was asked for. */
export const unsentInstructions = createKeyedStore<string>();
/** The forms of questions, without what was typed into masked fields. */
export const unsentForms = createKeyedStore<QuestionDraft>();

onAppDataReset(() => {
  unsentInstructions.clear();
  unsentForms.clear();
});

onNewSessionEvents((added) => {
  for (const [sessionId, events] of added)
    for (const event of events) {
      const end = endOfRequest(event);
      if (!end) continue;
      const { id, isAnswered } = end;
      const words = [unsentInstructions.get(id) ?? "", ...(unsentForms.get(id)?.typed.values() ?? [])];
      unsentInstructions.set(id, undefined);
      unsentForms.set(id, undefined);
      if (!isAnswered) putInMessageBox(sessionId, words.map((each) => each.trim()).reduce(joinTexts));
    }
});

function endOfRequest({ type, payload }: SessionEvent) {
  if (type === "permission_resolved") return { id: payload.request_id, isAnswered: payload.by !== "cancel" };
  if (type === "question_resolved")
    return { id: payload.request_id, isAnswered: payload.state === "answered" };
  return null;
}

/** Puts words behind those in the message box of the session's chat, or of the one that it helps. */
function putInMessageBox(sessionId: string, words: string): void {
  if (words === "") return;
  anyAncestor(
    sessionId,
    (id) => {
      const chat = findChat(id);
      if (!chat) return false;
      const draftId = chatDraftKey(chat.id);
      const { text, mentions } = currentDraft(draftId);
      setDraftText(draftId, joinTexts(text, words), mentions);
      return true;
    },
    parentOfSession,
  );
}
