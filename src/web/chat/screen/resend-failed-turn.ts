/*
 * Decides whether the open chat's last message can be sent again after its turn failed, and
 * carries that out. The hook first rules out states in which sending makes no sense, then asks
 * failureToTryAgain for the sequence number of the failure. That number, with the active session's
 * id, marks one attempt, and the progress of sending is kept under that mark. The offer is tied to
 * the transcript's last ending item, so without one there is none.
 */
import type { Unanswered } from "@mivo/shared/runtime/protocol/status";
import { useMemo, useState } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import type { EventLog } from "../../stores/event-log";
import { useHarnesses } from "../../stores/harnesses";
import { useErrorToast } from "../../ui/toasts";
import { blocksWork } from "../delivery/continuation/rules";
import { useContinuation } from "../delivery/continuation/store";
import { sendAgainAsCommand } from "../delivery/resend";
import { classifyEngineError } from "../notices/engine-error";
import { useOpenChat } from "../open/open-chat";
import type { TranscriptItem, TranscriptModel } from "../transcript/model/model";
import type { SendAgain } from "../transcript/send-again";

/** The last failure, where the same may well succeed another time; null also where a notice offers that. */
export function failureToTryAgain(events: EventLog, unanswered: readonly Unanswered[] = []): number | null {
  // Only the newest unanswered entry counts; an empty or absent list gives undefined here and so
  // no offer.
  if (unanswered.at(-1)?.ending !== "failed" || classifyEngineError(events)) return null;
  return events.findLast(({ type }) => type === "error")?.seq ?? null;
}

const isEnding = ({ type }: TranscriptItem) => type === "ending";

/** The item by which the transcript tells of the last failure. */
const lastEnding = ({ turns }: TranscriptModel): TranscriptItem | undefined =>
  turns.findLast(({ items }) => items.some(isEnding))?.items.findLast(isEnding);

/** Offers to send the open chat's last message again once its turn has failed. */
export function useResendFailedTurn(): SendAgain | null {
  const { chatId, chat, activeId, activeEvents, source, delivery, history, running, commands, model } =
    useOpenChat();
  const { harness, archived, status } = source;
  const { harnesses } = useHarnesses();
  const app = harnesses.find(({ id }) => id === harness);
  // An app that is not in the list leaves all three comparisons false, so it does not block the
  // offer.
  const isUnusable =
    app?.logged_in === false ||
    app?.routing_reason === "not_logged_in" ||
    app?.routing_reason === "rate_limited";
  const move = useContinuation(chatId);
  // What was not answered moves along with the chat.
  const isMoving = chat !== null && blocksWork(chat, move);
  const isBlocked = archived || running || isMoving || !history.ready || status?.state === "cancelled";
  const failed =
    isBlocked || isUnusable || delivery.failure?.code === "login_required"
      ? null
      : failureToTryAgain(activeEvents, status?.unanswered);
  // A new failure or session changes this string, say from "ses_1 12" to "ses_1 20", so the state
  // of the earlier attempt stops applying without a reset.
  const attempt = `${activeId} ${failed}`;
  const [tried, setTried] = useState({ attempt: "", sending: false, missing: false });
  const { sending, missing } = tried.attempt === attempt ? tried : { sending: false, missing: false };
  useErrorToast(
    missing,
    { key: "chat.sendAgain.failedTitle" },
    { detail: { key: "chat.sendAgain.attachmentGone" } },
  );
  const run = useStableCallback(() => {
    if (failed === null || sending) return;
    setTried({ attempt, sending: true, missing: false });
    // On success nothing is set: sending stays true for this attempt, and a second click returns
    // early until another failure makes a new one.
    sendAgainAsCommand(commands.run, chatId, (result) => {
      if (!result.ok) setTried({ attempt, sending: false, missing: result.error.code === "path_not_found" });
    });
  });
  const endingKey = (failed !== null && lastEnding(model)?.key) || null;
  return useMemo(
    () => (endingKey === null ? null : { endingKey, sending, missing, run }),
    [endingKey, sending, missing, run],
  );
}
