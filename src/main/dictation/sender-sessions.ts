import { dictationPushes } from "@mivo/shared/bridge/requests/dictation";
import type { DictationSpeechReply } from "@mivo/shared/dictation/contract";
import { whenPageLeaves } from "../app/page-leaves";
import { pushTo } from "../app/request-channel";
import type { HostPage } from "../host";
import { refuse, type SessionRequest, type SpeechSession } from "./speech-session";

interface Owner {
  readonly page: HostPage;
  readonly sessionId: string;
  readonly forget: () => void;
  /** What was asked last, and its answer. */
  last: { readonly action: SessionRequest["action"]; readonly reply: Promise<DictationSpeechReply> };
}

/**
 * Gives a speech model to one page at a time, for as long as that page shows what it showed when it began. What was said until
 * then becomes text all the same, for the page that is loaded anew in its place.
 */
export function createSenderSpeechSessions(
  session: SpeechSession,
  report: (error: unknown) => void,
  /** What is said becomes text. A page that begins anew ends its earlier recording then. */
  isWritten: boolean,
) {
  let owner: Owner | null = null;
  /** What was said in a page that was loaded anew in the middle; the next one asks for it. */
  let left: { readonly sessionId: string; readonly reply: Promise<DictationSpeechReply> } | null = null;

  function end(tells: boolean): void {
    const ended = owner;
    if (!ended) return;
    owner = null;
    ended.forget();
    const { page, sessionId } = ended;
    session.cancel(sessionId, tells);
    if (!tells) return;
    try {
      pushTo(page, dictationPushes.onDictationSpeechCancel, { action: "cancel", sessionId });
    } catch (cause) {
      report(new Error("Dictation cancellation notice failed", { cause }));
    }
  }

  async function finishLeft({ sessionId, last }: Owner): Promise<DictationSpeechReply> {
    const reply = await last.reply;
    return last.action === "finish" ? reply : session.request({ action: "finish", sessionId });
  }

  function own(page: HostPage, sent: SessionRequest): Owner {
    const { sessionId } = sent;
    const forget = whenPageLeaves(page, () => {
      if (owner !== mine) return;
      if (!isWritten || page.isDestroyed()) return end(true);
      owner = null;
      forget();
      left = { sessionId, reply: finishLeft(mine) };
    });
    const mine: Owner = {
      page,
      sessionId,
      forget,
      last: { action: sent.action, reply: session.request(sent) },
    };
    return mine;
  }

  async function begin(page: HostPage, sent: SessionRequest): Promise<DictationSpeechReply> {
    if (owner && (!isWritten || owner.page !== page)) return refuse("busy");
    end(true);
    left = null;
    const mine = own(page, sent);
    owner = mine;
    const reply = await mine.last.reply;
    if (!reply.ok && owner === mine) end(false);
    return reply;
  }

  return {
    async request(page: HostPage, sent: SessionRequest): Promise<DictationSpeechReply> {
      if (page.isDestroyed()) return refuse("error");
      if (sent.action === "begin") return begin(page, sent);
      if (sent.action === "finish" && left?.sessionId === sent.sessionId) return left.reply;
      const current = owner;
      if (current && current.page !== page) return refuse("error");
      if (current?.sessionId !== sent.sessionId)
        return refuse("error", sent.action === "feed" ? { reason: "stale_session" } : undefined);
      if (sent.action === "cancel") {
        end(false);
        return { ok: true, text: "" };
      }
      current.last = { action: sent.action, reply: session.request(sent) };
      const reply = await current.last.reply;
      const isOver = reply.ok ? sent.action === "finish" : reply.error !== "busy";
      if (isOver && owner === current) end(false);
      return reply;
    },
    cancel: end,
  };
}
