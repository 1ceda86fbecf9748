import { answerDraftKey } from "@mivo/shared/records/draft";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { Question } from "@mivo/shared/runtime/protocol/questions";
import { createSerialQueue } from "@mivo/shared/values/serial-queue";
import {
  appendToDraft,
  clearDraft,
  currentDraft,
  draftIds,
  draftsLoaded,
  setDraftText,
} from "../../stores/drafts";
import { onAppDataReset } from "../../stores/lifecycle";
import { getAllSessionEvents, onNewSessionEvents } from "../../stores/session-events";
import { chatAround } from "../../stores/session-parents";
import { EMPTY_DRAFT, type QuestionDraft } from "./questions/answers";

// What the person has begun to answer. Its words stand with the drafts, and outlive the request's card and the page. Once
// nobody waits for the answer any more, they go to the message box.

/** What was chosen in the forms of questions, by request. */
const choices = new Map<string, Pick<QuestionDraft, "selected" | "other">>();

onAppDataReset(() => choices.clear());

/** The form as the person left it. Where only its words are left, they are the answer. */
export function unsentForm(requestId: string, questions: readonly Question[]): QuestionDraft {
  const words = questions.map(({ id }) => [id, currentDraft(answerDraftKey(requestId, id)).text] as const);
  const typed = new Map(words.filter(([, text]) => text !== ""));
  return { ...EMPTY_DRAFT, other: new Set(typed.keys()), ...choices.get(requestId), typed };
}

/** Keeps the form, which must come without what was typed into masked fields. */
export function keepForm(requestId: string, { selected, other, typed }: QuestionDraft): void {
  choices.set(requestId, { selected, other });
  for (const [question, text] of typed) {
    const draftId = answerDraftKey(requestId, question);
    if (currentDraft(draftId).text !== text) setDraftText(draftId, text);
  }
}

/** One request after another: a message box takes the words of one at a time. */
const inTurn = createSerialQueue();

function endAnswers(added: ReadonlyMap<string, Iterable<SessionEvent>>): void {
  for (const [sessionId, events] of added)
    for (const event of events) {
      const end = endOfRequest(event);
      if (end)
        inTurn(() => endAnswer(sessionId, end)).catch((error: unknown) =>
          reportHandledError(error, { site: "drafts.end_answer" }),
        );
    }
}

// Some may have come before this file.
endAnswers(getAllSessionEvents());
onNewSessionEvents(endAnswers);

interface RequestEnd {
  readonly id: string;
  readonly isAnswered: boolean;
}

function endOfRequest({ type, payload }: SessionEvent): RequestEnd | null {
  if (type === "permission_resolved") return { id: payload.request_id, isAnswered: payload.by !== "cancel" };
  if (type === "question_resolved")
    return { id: payload.request_id, isAnswered: payload.state === "answered" };
  return null;
}

/** Has the words of an answer that nobody waits for go to the chat of the session, or to that which it helps. */
async function endAnswer(sessionId: string, { id, isAnswered }: RequestEnd): Promise<void> {
  choices.delete(id);
  if (!(await draftsLoaded())) return;
  for (const draftId of draftIds()) {
    if (!draftId.startsWith(answerDraftKey(id))) continue;
    const chat = chatAround(sessionId);
    if (isAnswered) clearDraft(draftId);
    else if (chat) await appendToDraft(draftId, chat.id);
  }
}
