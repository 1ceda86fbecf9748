import type { MivoBridge } from "@mivo/shared/bridge/members";
import { recordCallFailure } from "@mivo/shared/report/activity";
import type { CallFailureData } from "@mivo/shared/report/breadcrumbs";
import type { BrainstormLoop } from "@mivo/shared/voice/conversation";
import { useEffect, useState } from "react";
import { useStableCallback } from "../../../hooks/stable-callback";
import { joinTexts } from "../../../stores/draft";
import type { SendOptions } from "../../../stores/message";
import { showErrorToast } from "../../../ui/toasts";
import { bindBrainstormLoop } from "../../../voice/bind-loop";
import { coworkerReplyLocale, isInsideOverlay, watchSessionForVoice } from "../../../voice/chat-adapters";
import { setSpokenChat } from "../../delivery/flavour";
import { openingPromptFor } from "../../delivery/open-intent";
import { writeMessage } from "../../delivery/write-message";
import { useOpenChat } from "../../open/open-chat";
import { composerSending, submitComposerMessage } from "../send";
import { helperActivity, subscribeHelpers, summarizeHelperWork } from "./helper-work";

interface CallOptions {
  readonly bridge: MivoBridge;
  /** The coworker speaks first. */
  readonly greets: boolean;
  readonly onEnd: () => void;
  /** Begins another call. */
  readonly again: () => void;
}

interface Call {
  readonly loop: BrainstormLoop;
  /** The person can be heard. */
  readonly isConnected: boolean;
}

/** Holds a call with the open chat's coworker for as long as the calling view is drawn. */
export function useBrainstormCall({ bridge, greets, onEnd, again }: CallOptions): Call {
  const open = useOpenChat();
  const { chatId, activeId, chat, draft, running, waitsForPerson } = open;
  const end = useStableCallback(onEnd);

  const submit = useStableCallback((text: string, options: SendOptions) => {
    open.writing.noteSent();
    const message = writeMessage(chatId, text, { ...options, steer: true });
    return new Promise<boolean>((resolve) =>
      submitComposerMessage(composerSending(open), message, ({ ok }) => resolve(ok)),
    );
  });
  const progress = useStableCallback(() => summarizeHelperWork(chatId, activeId));
  const failure = useStableCallback((data: CallFailureData) => {
    tellFailure(data, again);
    end();
  });
  const keepText = useStableCallback((text: string) => draft.set(joinTexts(draft.read().text, text)));
  const activity = useStableCallback(() => {
    const { working, approval } = helperActivity(chatId);
    return { working, approval: approval || waitsForPerson };
  });
  const start = useStableCallback((loop: BrainstormLoop) => loop.start(running, greets && !running));

  const [isConnected, setConnected] = useState(false);
  const [{ loop, typed }] = useState(() => {
    const typing = keepTypedText(submit, keepText);
    const made = bindBrainstormLoop(bridge, chatId, coworkerReplyLocale(chat?.coworker_id ?? ""), {
      send: typing.send,
      open: (locale, key) => submit(openingPromptFor(locale), { key, appOwned: true }),
      helperWorking: () => helperActivity(chatId).working,
      waitsForPerson: () => activity().approval,
      progress,
      failure,
      connected: () => setConnected(true),
    });
    return { loop: made, typed: typing };
  });

  useEffect(() => {
    const stopKeeping = typed.follow(loop);
    const stopWatching = endsWithPage(loop, end);
    setSpokenChat(chatId, true);
    void start(loop);
    return () => {
      stopWatching();
      setSpokenChat(chatId, false);
      loop.stop();
      stopKeeping();
    };
  }, [chatId, loop, typed, end, start]);
  useEffect(
    () => watchSessionForVoice(activeId, loop, activity, (listener) => subscribeHelpers(chatId, listener)),
    [activeId, chatId, loop, activity],
  );
  useEffect(() => {
    if (waitsForPerson) loop.settleHelperWait();
  }, [loop, waitsForPerson]);
  return { loop, isConnected };
}

function tellFailure(data: CallFailureData, retry: () => void): void {
  const title = { key: "call.failure.title" } as const;
  const detail = { key: data.reason === "blocked" ? "call.failure.blocked" : "call.failure.detail" } as const;
  const activity = recordCallFailure(data);
  showErrorToast(title, { detail, retry, report: { code: title.key, activity }, reportAlways: true });
}

/** What the person typed in a call outlives it, unless it was sent. */
function keepTypedText(
  submit: (text: string, options: SendOptions) => Promise<boolean>,
  keep: (text: string) => void,
) {
  let typed = "";
  let isOver = false;
  let onItsWay: string | null = null;
  return {
    async send(text: string, key: string): Promise<boolean> {
      const isTyped = text === typed.trim();
      if (isTyped) onItsWay = text;
      const isSent = await submit(text, { key });
      if (isTyped) onItsWay = null;
      if (isTyped && !isSent && isOver) keep(text);
      return isSent;
    },
    follow({ composer }: BrainstormLoop): () => void {
      return composer.subscribe(() => {
        const { view, text } = composer.getSnapshot();
        isOver = view === "off";
        if (isOver && typed.trim() !== "" && typed.trim() !== onItsWay) keep(typed);
        typed = text;
      });
    },
  };
}

/** Ends the call with Escape, and when the page is hidden or left. */
function endsWithPage(loop: BrainstormLoop, end: () => void): () => void {
  const hide = () => {
    if (document.hidden) end();
  };
  const press = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || event.defaultPrevented) return;
    if (isInsideOverlay(event.target) || isInsideOverlay(document.activeElement)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (loop.composer.getSnapshot().view === "keyboard") void loop.closeKeyboard();
    else end();
  };
  window.addEventListener("keydown", press, true);
  window.addEventListener("pagehide", end);
  document.addEventListener("visibilitychange", hide);
  return () => {
    window.removeEventListener("keydown", press, true);
    window.removeEventListener("pagehide", end);
    document.removeEventListener("visibilitychange", hide);
  };
}
