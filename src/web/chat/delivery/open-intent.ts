import { LANGUAGE_NAMES } from "@mivo/shared/coworkers/instructions/fixed-blocks";
import type { Locale } from "@mivo/shared/i18n/locales";
import { brainstormOpeningPrompt } from "@mivo/shared/runtime/protocol/message-markers";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useEffect } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { chatHash } from "../../router/hashes";
import { navigate } from "../../router/router";

// Whoever wants to talk in a chat says so here, and the chat that is on the screen begins the call.

interface Intent {
  readonly chatId: string;
  /** The coworker speaks first. */
  readonly greets: boolean;
  readonly at: number;
}

/** Nobody expects a call any more that could not begin by then, nor an open microphone. */
const OPEN_INTENT_LIMIT_MS = 15_000;

const intent = createExternalStore<Intent | null>(null);

export function setChatOpenIntent(chatId: string, greets = true, at = Date.now()): void {
  intent.set({ chatId, greets, at });
}

/** Gives the intent once. */
export function takeChatOpenIntent(chatId: string, now = Date.now()): boolean | undefined {
  const wanted = intent.getSnapshot();
  if (wanted?.chatId !== chatId) return undefined;
  intent.set(null);
  return now - wanted.at < OPEN_INTENT_LIMIT_MS ? wanted.greets : undefined;
}

/** Begins the call that is wanted in a chat, for as long as that can be called. */
export function useChatOpenIntent(chatId: string, canCall: boolean, begin: (greets: boolean) => void): void {
  const beginCall = useStableCallback(begin);
  useEffect(() => {
    if (!canCall) return;
    const take = () => {
      const greets = takeChatOpenIntent(chatId);
      if (greets !== undefined) beginCall(greets);
    };
    take();
    return intent.subscribe(take);
  }, [chatId, canCall, beginCall]);
}

export function openChatWithIntent(chatId: string, greets: boolean): void {
  setChatOpenIntent(chatId, greets);
  navigate(chatHash(chatId));
}

export const openingPromptFor = (locale: Locale): string => brainstormOpeningPrompt(LANGUAGE_NAMES[locale]);
