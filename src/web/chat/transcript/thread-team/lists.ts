import type { Chat } from "@mivo/shared/records/chat";
import { authorOf, isInstruction } from "@mivo/shared/runtime/protocol/message-author";
import { shownText } from "@mivo/shared/runtime/protocol/message-words";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import type { I18n } from "../../../i18n/use-i18n";
import type { EventLog } from "../../../stores/event-log";
import { isPersonCancel } from "../../../stores/turn-ends";
import { initialOf } from "../../../ui/page-classes";
import type { MailExchange, TeamTalk } from "../model/mail";
import type { MessageAttachments } from "../model/model";
import { mergeTurnTexts } from "../model/texts";
import { readSession, type Turn } from "../model/turns";

// A thread's lead works with others, each in a chat of their own. The lead's chat also shows what those wrote there,
// and what the person wrote to them.

/** Another chat of the thread, with its coworker. */
export interface ThreadChat {
  readonly id: string;
  readonly value: Pick<
    Chat,
    "session_ids" | "active_session_id" | "started_by_message_id" | "coworker_id" | "limit_resume_keys"
  >;
  /** The coworker's. */
  readonly name: string;
}

export interface WorkingParticipant {
  readonly key: string;
  readonly sessionId: string;
  readonly name: string;
  readonly initial: string;
  readonly startedAt: number;
}

/** Stands before this turn of the lead; behind the last one it is their number. */
interface PlacedAmongTurns {
  readonly key: string;
  readonly beforeTurn: number;
  readonly at: number;
}

export interface ParticipantReply extends PlacedAmongTurns {
  readonly sessionId: string;
  readonly seq: number;
  /** The teammate has done its work. */
  readonly completed: boolean;
  readonly name: string;
  readonly initial: string;
  readonly text: string;
  readonly stoppedByPerson?: true;
}

export interface AddressedMessage extends PlacedAmongTurns {
  readonly text: string;
  readonly personText?: string;
  readonly attachments?: MessageAttachments;
  /** With it Mivo had the teammate go on after a usage limit. */
  readonly isResume?: true;
  /** Whose message it is whose answer the person stopped, and where it stands. */
  readonly stopped?: StoppedPlace;
}

export interface StoppedPlace {
  readonly chatId: string;
  readonly coworkerId: string;
  readonly sessionId: string;
  readonly seq: number;
}

/** Teammates whom the person, not the lead, brought into the thread. */
const isOwnChat = ({ value }: ThreadChat): boolean => value.started_by_message_id === null;

export const workingParticipants = (
  chats: readonly ThreadChat[],
  statuses: ReadonlyMap<string, Pick<SessionStatus, "state" | "started_at">>,
): readonly WorkingParticipant[] =>
  chats.filter(isOwnChat).flatMap(({ id, value, name }) => {
    const sessionId = value.active_session_id;
    const status = statuses.get(sessionId);
    if (!status || !isAtWork(status.state)) return [];
    return { key: id, sessionId, name, initial: initialOf(name), startedAt: status.started_at };
  });

/** Whom the chat's stop button stops while the lead itself rests. */
export const latestWorkingParticipant = (
  participants: readonly WorkingParticipant[],
): WorkingParticipant | null =>
  participants.reduce<WorkingParticipant | null>(
    (latest, each) => (latest === null || each.startedAt >= latest.startedAt ? each : latest),
    null,
  );

/** `leadTurns`: those of the lead's own chat. Wants to be asked in the order of time. */
function placeAmong(leadTurns: readonly Turn[]): (at: number) => number {
  let next = 0;
  return (at) => {
    while (next < leadTurns.length && (leadTurns[next]?.events[0]?.at ?? 0) <= at) next += 1;
    return next;
  };
}

type Logs = ReadonlyMap<string, EventLog>;

const sessionsOf = (chats: readonly ThreadChat[], logs: Logs) =>
  chats.flatMap((chat) =>
    chat.value.session_ids.flatMap((sessionId) => {
      const log = logs.get(sessionId);
      return log ? [{ chat, sessionId, turns: readSession(log).turns }] : [];
    }),
  );

const NO_BREAKS: ReadonlySet<number> = new Set();
export const inTime = (a: { readonly at: number }, b: { readonly at: number }): number => a.at - b.at;

export function participantReplies(
  chats: readonly ThreadChat[],
  logs: Logs,
  leadTurns: readonly Turn[],
): readonly ParticipantReply[] {
  const beforeTurn = placeAmong(leadTurns);
  return sessionsOf(chats.filter(isOwnChat), logs)
    .flatMap(({ chat: { name }, sessionId, turns }) =>
      turns.flatMap(({ events, completed }) => {
        const stop = events.find(isPersonCancel);
        const times = new Map(events.map(({ seq, at }) => [seq, at]));
        const written = mergeTurnTexts(events, NO_BREAKS).filter(({ text }) => text.trim() !== "");
        const texts = written.length === 0 && stop ? [{ seq: stop.seq, text: "" }] : written;
        return texts.map(({ seq, text }, index) => ({
          at: times.get(seq) ?? 0,
          key: `${sessionId}:${seq}`,
          sessionId,
          seq,
          completed,
          name,
          initial: initialOf(name),
          text: text.trim(),
          ...(stop && index === texts.length - 1 && { stoppedByPerson: true as const }),
        }));
      }),
    )
    .sort(inTime)
    .map((reply) => ({ ...reply, beforeTurn: beforeTurn(reply.at) }));
}

/** `isKnown` tells the messages that the lead's chat shows anyway. One that went to several teammates shows once. */
export function addressedMessages(
  chats: readonly ThreadChat[],
  logs: Logs,
  leadTurns: readonly Turn[],
  isKnown: (key: string) => boolean,
): readonly AddressedMessage[] {
  const beforeTurn = placeAmong(leadTurns);
  const taken = new Set<string>();
  return sessionsOf(chats, logs)
    .flatMap(({ chat, sessionId, turns }) =>
      turns.flatMap(({ events }) => {
        const last = events.findLast(
          ({ type, payload }) => type === "user_message" && !payload.sender_session_id,
        );
        const stopped = events.some(isPersonCancel) ? last : undefined;
        return events.flatMap((event) => {
          if (event.type !== "user_message") return [];
          const { key, text, person_text, attachments } = event.payload;
          // A chat that the lead began opens with the lead's words.
          if (authorOf(event.payload) === "coworker" || isInstruction(event.payload)) return [];
          return {
            at: event.at,
            key: key ?? `${sessionId}:${event.seq}`,
            text: shownText(text),
            ...(person_text !== undefined && { personText: person_text }),
            ...(attachments && { attachments }),
            ...(key !== undefined &&
              chat.value.limit_resume_keys?.includes(key) && { isResume: true as const }),
            ...(event === stopped && {
              stopped: { chatId: chat.id, coworkerId: chat.value.coworker_id, sessionId, seq: event.seq },
            }),
          };
        });
      }),
    )
    .sort(inTime)
    .filter(({ key }) => !isKnown(key) && !taken.has(key) && taken.add(key))
    .map((message) => ({ ...message, beforeTurn: beforeTurn(message.at) }));
}

/** Each exchange, followed by those within it. */
export const flattenExcerpts = (excerpts: readonly MailExchange[]): readonly MailExchange[] =>
  excerpts.flatMap((excerpt) => [excerpt, ...flattenExcerpts(excerpt.nested)]);

/** Names those who are at work on what they were asked; null: nobody. */
export function waitingForText(
  { byTurn, tail }: Pick<TeamTalk, "byTurn" | "tail">,
  formatList: I18n["formatList"],
): string | null {
  const working = [...byTurn.flat(), ...tail].filter(
    // The mark of a report says that the coworker itself is at work on it.
    ({ mark, report }) => mark.kind === "working" && !report,
  );
  return working.length > 0 ? formatList(new Set(working.map(({ otherName }) => otherName))) : null;
}
