import { ENGINE_AUTH_FAILURE_REPLY, ENGINE_AUTH_FAILURE_TEXT } from "@mivo/shared/engines/contract";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { type EventLog, logReducer } from "../../stores/event-log";
import { beginsTurn } from "../../stores/turn-ends";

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

/** What some events tell of a missing sign-in. */
interface SignInSigns {
  readonly failure: LoginRequired | null;
  readonly notice: LoginRequired | null;
  /** All that was said; null once it cannot be just the notice any more. */
  readonly reply: string | null;
  readonly repliedAt: number;
}

export const NO_SIGNS: SignInSigns = { failure: null, notice: null, reply: "", repliedAt: 0 };

/** Adds what the next event tells. Of one that tells nothing new the signs stay the same object. */
export function withSign(known: SignInSigns, { type, payload, at }: SessionEvent): SignInSigns {
  if (type === "login_required") return { ...known, notice: { raw: payload.message, at } };
  if (type === "error") {
    const { code, message } = payload;
    const isMissing = isLoginRequiredCode(code) || ENGINE_AUTH_FAILURE_TEXT.test(message);
    return isMissing ? { ...known, failure: { raw: message, at } } : known;
  }
  if (type !== "text" && type !== "tool_call") return known;
  if (known.reply === null) return known.notice ? { ...known, notice: null } : known;
  const reply = type === "text" ? known.reply + payload.text : null;
  const isShort = reply !== null && reply.trim().length <= LOGIN_TEXT_MAX;
  return { ...known, notice: null, reply: isShort ? reply : null, repliedAt: at };
}

export function missingSignIn({ failure, notice, reply, repliedAt }: SignInSigns): LoginRequired | null {
  if (failure) return failure;
  return reply !== null && isLoginFailureText(reply) ? { raw: reply.trim(), at: repliedAt } : notice;
}

export const detectLoginRequired = (events: Iterable<SessionEvent>): LoginRequired | null =>
  missingSignIn(Array.from(events).reduce(withSign, NO_SIGNS));

const signsOfLastTurn = logReducer(NO_SIGNS, (known, event) =>
  withSign(beginsTurn(event) ? NO_SIGNS : known, event),
);

/** The same for the last message that began a turn, and what came of it. */
export const detectLastLoginRequired = (events: EventLog): LoginRequired | null =>
  missingSignIn(signsOfLastTurn(events));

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
