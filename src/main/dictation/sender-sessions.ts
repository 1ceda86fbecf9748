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
}

/** Gives a speech model to one page at a time, for as long as that page shows what it showed when it began. */
export function createSenderSpeechSessions(
  session: SpeechSession,
  report: (error: unknown) => void,
  /** Whether a page that begins anew ends its earlier recording. */
  takesOver: boolean,
) {
  let owner: Owner | null = null;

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

  function ownerOf(page: HostPage, sessionId: string): Owner {
    const forget = whenPageLeaves(page, () => {
      if (owner === own) end(true);
    });
    const own: Owner = { page, sessionId, forget };
    return own;
  }

  async function begin(page: HostPage, sent: SessionRequest): Promise<DictationSpeechReply> {
    if (owner && (!takesOver || owner.page !== page)) return refuse("busy");
    end(true);
    const mine = ownerOf(page, sent.sessionId);
    owner = mine;
    const reply = await session.request(sent);
    if (!reply.ok && owner === mine) end(false);
    return reply;
  }

  return {
    async request(page: HostPage, sent: SessionRequest): Promise<DictationSpeechReply> {
      if (page.isDestroyed()) return refuse("error");
      if (sent.action === "begin") return begin(page, sent);
      const current = owner;
      if (current && current.page !== page) return refuse("error");
      if (current?.sessionId !== sent.sessionId)
        return refuse("error", sent.action === "feed" ? { reason: "stale_session" } : undefined);
      if (sent.action === "cancel") {
        end(false);
        return { ok: true, text: "" };
      }
      const reply = await session.request(sent);
      const isOver = reply.ok ? sent.action === "finish" : reply.error !== "busy";
      if (isOver && owner === current) end(false);
      return reply;
    },
    cancel: end,
  };
}
