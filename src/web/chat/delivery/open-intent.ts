import { LANGUAGE_NAMES } from "@mivo/shared/coworkers/instructions/fixed-blocks";
import type { Locale } from "@mivo/shared/i18n/locales";
import { brainstormOpeningPrompt } from "@mivo/shared/runtime/protocol/message-markers";
import { chatHash } from "../../router/hashes";
import { navigate } from "../../router/router";

// A chat that is to begin with a call learns so when it opens.

/** By chat: whether the coworker speaks first. */
const intents = new Map<string, boolean>();

export function setChatOpenIntent(chatId: string, greets = true): void {
  intents.set(chatId, greets);
}

/** Gives the intent once. */
export function takeChatOpenIntent(chatId: string): boolean | undefined {
  const greets = intents.get(chatId);
  intents.delete(chatId);
  return greets;
}

export function openChatWithIntent(chatId: string, greets: boolean): void {
  setChatOpenIntent(chatId, greets);
  navigate(chatHash(chatId));
}

export const openingPromptFor = (locale: Locale): string => brainstormOpeningPrompt(LANGUAGE_NAMES[locale]);
