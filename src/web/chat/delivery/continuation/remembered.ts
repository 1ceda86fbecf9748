import type { Chat } from "@mivo/shared/records/chat";
import { runtimePort } from "@mivo/shared/runtime/calling/port";
import type { ContinuationStart } from "@mivo/shared/runtime/protocol/continuation-start";
import { getTextLocale } from "../../../i18n/store";
import { onAppDataReset } from "../../../stores/lifecycle";
import { findChat } from "../../../stores/records";
import { chatMode } from "../session-options";
import { states } from "./store";

/** Starts that are being set up, by chat, until the chat itself keeps them. */
const remembered = new Map<string, ContinuationStart>();
onAppDataReset(() => remembered.clear());

export const rememberedStart = (chatId: string): ContinuationStart | undefined => remembered.get(chatId);

export function rememberStart(chatId: string, start: ContinuationStart | null): void {
  if (start) remembered.set(chatId, start);
  else remembered.delete(chatId);
}

/** Whether there is a move that can be tried again. */
export const canRetryChatContinuation = (chatId: string): boolean =>
  Boolean(findChat(chatId)?.value.pending_continuation) ||
  remembered.has(chatId) ||
  states.get(chatId)?.operation?.phase === "complete";

export const clientViewCapability = (): NonNullable<ContinuationStart["client_view"]> => ({
  available: runtimePort().viewsAvailable(),
  locale: getTextLocale(),
});

/** What goes with every start, whoever chose it. */
export const continuationStartExtras = (chat: Chat, view = clientViewCapability()) => ({
  mode: chatMode(chat),
  runtime_owned: true as const,
  client_view: view,
});
