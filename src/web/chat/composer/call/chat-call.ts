import type { MivoBridge } from "@mivo/shared/bridge/members";
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { guardLazyImport } from "../../../device/app-updated";
import { bridgeOf } from "../../../device/bridge";
import { finishDictations } from "../../../dictation/dictations";
import { useDictationModel } from "../../../dictation/model-controls";
import { useStableCallback } from "../../../hooks/stable-callback";
import { useReadOnly } from "../../../ui/read-only";
import { useVoiceModel } from "../../../voice/model-controls";
import { openChatWithIntent, useChatOpenIntent } from "../../delivery/open-intent";
import type { OpenChat } from "../../open/open-chat";

/** A call that the person began in the open chat. */
export interface BegunCall {
  readonly chatId: string;
  readonly bridge: MivoBridge;
  /** The coworker speaks first. */
  readonly greets: boolean;
}

interface ChatCall {
  readonly begun: BegunCall | null;
  /** Null where nobody can be called. */
  readonly start: (() => void) | null;
  /** Begins another call, also after the chat was left. */
  readonly again: () => void;
  readonly end: () => void;
}

/** Whether the open chat's coworker can be called, and the call with them. */
export function useChatCall({ chatId, chat, history, source }: OpenChat): ChatCall {
  const isReadOnly = useReadOnly();
  const isEnabled = chat !== null && history.ready && !source.archived && !isReadOnly;
  const voice = useVoiceModel(isEnabled);
  const dictation = useDictationModel();
  const [call, setCall] = useState<BegunCall | null>(null);
  const canCall = isEnabled && dictation !== null && voice?.available === true;

  /** The chat on screen; null once it is gone. */
  const shown = useRef<string | null>(null);
  const isStarting = useRef(false);
  const leaveSetup = useRef(() => {});
  /** The coworker speaks first in the next call, whenever all it takes is there. */
  const isGreetingDue = useRef(false);

  const again = useCallback(() => openChatWithIntent(chatId, false), [chatId]);
  const begin = useStableCallback(async () => {
    const bridge = bridgeOf();
    if (isStarting.current || !bridge || !dictation || !voice) return;
    isStarting.current = true;
    const greets = isGreetingDue.current;
    try {
      const { setUpCall } = await guardLazyImport(() => import("./set-up-call"));
      const isShown = () => shown.current === chatId;
      const leave = await setUpCall({
        chat: chatId,
        coworkerId: chat?.coworker_id ?? "",
        agent: source.agent,
        isShown,
        again: () => openChatWithIntent(chatId, greets),
        dictation: dictation.controls,
        voice: voice.controls,
        async start() {
          // The main process hears one at a time.
          await finishDictations();
          if (!isShown()) return;
          setCall({ chatId, bridge, greets });
          isGreetingDue.current = false;
        },
      });
      if (isShown()) leaveSetup.current = leave;
      else leave();
    } finally {
      isStarting.current = false;
    }
  });
  useEffect(() => {
    shown.current = chatId;
    return () => {
      shown.current = null;
      isGreetingDue.current = false;
      leaveSetup.current();
      leaveSetup.current = () => {};
    };
  }, [chatId]);
  // Whoever leaves the chat, or can no longer be heard, hangs up.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is about what is left.
  useEffect(() => () => setCall(null), [chatId, canCall]);
  useChatOpenIntent(chatId, canCall, (greets) => {
    isGreetingDue.current = greets;
    void begin();
  });

  return useMemo(() => {
    const start = () => void begin();
    return {
      begun: call?.chatId === chatId ? call : null,
      start: canCall ? start : null,
      again,
      end: () => setCall(null),
    };
  }, [canCall, call, chatId, begin, again]);
}
