import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import type { EventLog } from "../../../stores/event-log";
import {
  type ChatParty,
  coworkerMailLines,
  hasRelayedMessages,
  type TeamTalk,
  withTalk,
} from "../model/mail";
import type { TranscriptTurn } from "../model/model";
import { talkMark } from "../model/talk-mark";

interface ReportSources {
  /** Of one teammate's chat. */
  readonly turns: readonly TranscriptTurn[];
  readonly sessions: readonly { readonly sessionId: string; readonly events: EventLog }[];
  /** The one in which they work now. */
  readonly status: SessionStatus | null;
  /** All who take part in the thread. */
  readonly parties: readonly ChatParty[];
  /** What a helper is called. */
  readonly helperName: string;
}

/** Gives the turns what came of the reports of helpers. What teammates answer each other stands in the thread anyway. */
export function createReportReader(): (sources: ReportSources) => readonly TranscriptTurn[] {
  let known: { readonly said: string; readonly byTurn: TeamTalk["byTurn"] } = { said: "", byTurn: [] };
  return ({ turns, sessions, status, parties, helperName }) => {
    if (!sessions.some(({ events }) => hasRelayedMessages(events))) return turns;
    const marks = sessions.map(({ sessionId, events }) => `${sessionId} ${talkMark(events)}`);
    const said = [turns.length, status?.state, helperName, ...marks].join();
    if (known.said !== said) {
      const segments = sessions.map(({ sessionId, events }) => {
        const own = turns.filter(({ origin }) => !origin || origin.sessionId === sessionId);
        return { sessionId, events, turnCount: own.length };
      });
      const statuses = new Map(status ? [[status.session_id, status]] : []);
      const { byTurn } = coworkerMailLines({ parties, mail: [], statuses, helperName, segments });
      known = {
        said,
        byTurn: byTurn.map((exchanges) => exchanges.filter(({ otherName }) => otherName === helperName)),
      };
    }
    return withTalk(turns, known, null);
  };
}
