import { authorOf } from "@mivo/shared/runtime/protocol/message-author";
import { useMemo, useState } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import type { EventLog } from "../../stores/event-log";
import { useHarnesses } from "../../stores/harnesses";
import { beginsTurn } from "../../stores/turn-ends";
import { useErrorToast } from "../../ui/toasts";
import { blocksWork } from "../delivery/continuation/rules";
import { useContinuation } from "../delivery/continuation/store";
import { resendAsCommand } from "../delivery/resend";
import { classifyEngineError, findRateLimitNotice } from "../notices/engine-error";
import { useOpenChat } from "../open/open-chat";
import { lastUserText } from "../transcript/model/turn-errors";
import type { SendAgain } from "../transcript/send-again";

/** The message that failed for no reason that is known, which may well succeed when it goes again. */
export function failedMessage(events: EventLog): { readonly seq: number; readonly text: string } | null {
  const error = classifyEngineError(events);
  if (error?.kind !== "unknown" || error.uncertain || findRateLimitNotice(events)) return null;
  const message = events.findLast((event) => event.seq < error.seq && beginsTurn(event));
  if (message?.type !== "user_message") return null;
  // What others sent is theirs to send again.
  if (message.payload.source === "notification" || authorOf(message.payload) === "coworker") return null;
  const words = lastUserText(events);
  return words === null ? null : { seq: error.seq, text: words };
}

/** Offers to send the open chat's last message again once its turn has failed. */
export function useResendFailedTurn(): SendAgain | null {
  const { chatId, chat, activeId, activeEvents, source, delivery, history, running, commands } =
    useOpenChat();
  const { harness, archived, status } = source;
  const { harnesses } = useHarnesses();
  const app = harnesses.find(({ id }) => id === harness);
  const isUnusable =
    app?.logged_in === false ||
    app?.routing_reason === "not_logged_in" ||
    app?.routing_reason === "rate_limited";
  const move = useContinuation(chatId);
  // What was not answered moves along with the chat.
  const isMoving = chat !== null && blocksWork(chat, move);
  const isBlocked =
    archived || running || isMoving || delivery.starting || !history.ready || status?.state === "cancelled";
  const failed =
    isBlocked || isUnusable || delivery.failure?.code === "login_required"
      ? null
      : failedMessage(activeEvents);
  const attempt = `${activeId} ${failed?.seq}`;
  const [tried, setTried] = useState({ attempt: "", sending: false, missing: false });
  const { sending, missing } = tried.attempt === attempt ? tried : { sending: false, missing: false };
  useErrorToast(
    missing,
    { key: "chat.sendAgain.failedTitle" },
    { detail: { key: "chat.sendAgain.attachmentGone" } },
  );
  const run = useStableCallback(() => {
    if (!failed || sending) return;
    setTried({ attempt, sending: true, missing: false });
    resendAsCommand(commands.run, chatId, failed.text, (result) => {
      if (!result.ok) setTried({ attempt, sending: false, missing: result.error.code === "path_not_found" });
    });
  });
  const item = failed && `ending-${failed.seq}`;
  // Each session counts its events anew.
  const endingKey = item && source.segments ? `${activeId}:${item}` : item;
  return useMemo(
    () => (endingKey === null ? null : { endingKey, sending, missing, run }),
    [endingKey, sending, missing, run],
  );
}
