import { ENGINE_AUTH_FAILURE_REPLY, ENGINE_AUTH_FAILURE_TEXT } from "@mivo/shared/engines/contract";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { EventLog } from "../../stores/event-log";

// An AI app that lost its sign-in rarely says so in so many words: some report an error, some just reply with it.

const LOGIN_TEXT_MAX = 400;

/** A sign that an AI app needs its sign-in, as the app put it. */
interface LoginRequired {
  readonly raw: string;
  readonly at: number;
}

export const isLoginRequiredCode = (code: string | null | undefined): boolean => code === "login_required";

/** Whether a whole reply is nothing but the notice of a missing sign-in. */
export function isLoginFailureText(text: string): boolean {
  const reply = text.trim();
  return reply.length <= LOGIN_TEXT_MAX && !/[\r\n]/.test(reply) && ENGINE_AUTH_FAILURE_REPLY.test(reply);
}

/** Looks for such a sign in one event after the other. */
export function createLoginDetector() {
  let failure: LoginRequired | null = null;
  let notice: LoginRequired | null = null;
  /** All that was said; null once it cannot be just the notice any more. */
  let reply: string | null = "";
  let repliedAt = 0;
  return {
    read({ type, payload, at }: SessionEvent): void {
      if (type === "login_required") notice = { raw: payload.message, at };
      else if (type === "error") {
        const { code, message } = payload;
        if (isLoginRequiredCode(code) || ENGINE_AUTH_FAILURE_TEXT.test(message))
          failure = { raw: message, at };
      } else if (type === "text") {
        if (reply !== null) reply += payload.text;
        if (reply !== null && reply.trim().length > LOGIN_TEXT_MAX) reply = null;
        repliedAt = at;
        notice = null;
      } else if (type === "tool_call") {
        reply = null;
        notice = null;
      }
    },
    found(): LoginRequired | null {
      if (failure) return failure;
      return reply !== null && isLoginFailureText(reply) ? { raw: reply.trim(), at: repliedAt } : notice;
    },
  };
}

export function detectLoginRequired(events: Iterable<SessionEvent>): LoginRequired | null {
  const detector = createLoginDetector();
  for (const event of events) detector.read(event);
  return detector.found();
}

/** The same for the last finished turn and what came after it. */
export function detectRecentLoginRequired(events: EventLog): LoginRequired | null {
  let dones = 0;
  let start = events.length;
  while (start > 0) {
    if (events.at(start - 1)?.type === "done") dones += 1;
    if (dones === 2) break;
    start -= 1;
  }
  return detectLoginRequired(events.slice(start));
}
