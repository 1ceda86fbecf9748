import { watchChatProgress } from "@mivo/shared/voice/chat-progress";
import { instructionsFile } from "../coworkers/file-text";
import { readAgentFile } from "../runtime/agent-files";
import { getLiveText, subscribeLiveText } from "../stores/live-text";
import { getSessionEvents, isCopiedEvent, subscribeSessionEvents } from "../stores/session-events";
import { getSessionStatus, subscribeSessionStatus } from "../stores/sessions";
import { replyLanguageFromInstructions } from "./reply-language";

// What binds a call to the chat in which it is held.

/** The language that a coworker's instructions ask for. */
export async function coworkerReplyLocale(coworkerId: string): Promise<string | undefined> {
  if (coworkerId === "") return undefined;
  const file = await readAgentFile(instructionsFile(coworkerId));
  return file.ok ? replyLanguageFromInstructions(file.text) : undefined;
}

type Watched = Parameters<typeof watchChatProgress>;

/** Tells a call what happens in a session, until the returned function is called. */
export const watchSessionForVoice = (
  sessionId: string,
  call: Watched[1],
  activity: Watched[2],
  subscribeSessions: Watched[0]["subscribeSessions"],
): (() => void) =>
  watchChatProgress(
    {
      events: () => getSessionEvents(sessionId),
      text: () => getLiveText(sessionId),
      status: () => getSessionStatus(sessionId),
      isPreview: isCopiedEvent,
      subscribeEvents: (listener) => subscribeSessionEvents(sessionId, listener),
      subscribeText: (listener) => subscribeLiveText(sessionId, listener),
      subscribeStatus: (listener) => subscribeSessionStatus(sessionId, listener),
      subscribeSessions,
    },
    call,
    activity,
  );

const OVERLAY_SELECTOR = 'dialog[open], [aria-modal="true"], [role="menu"], [role="listbox"]';

/** Whether the element lies in something that is open above the page, and has its own use for Escape. */
export const isInsideOverlay = (element: unknown): boolean =>
  element instanceof Element && element.closest(OVERLAY_SELECTOR) !== null;
