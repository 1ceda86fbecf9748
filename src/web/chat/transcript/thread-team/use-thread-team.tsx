import type { Chat } from "@mivo/shared/records/chat";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { useCallback, useEffect, useMemo } from "react";
import { useStableValue } from "../../../hooks/stable-value";
import { useStoreSelector } from "../../../hooks/use-store";
import { useI18n } from "../../../i18n/use-i18n";
import type { EventLog } from "../../../stores/event-log";
import { chatsStore, coworkersStore, threadsStore, useChatValue } from "../../../stores/records";
import type { OutgoingEntry } from "../../../stores/send-queue";
import { useSessionLogs } from "../../../stores/session-events";
import { useStatusesOf } from "../../../stores/sessions";
import { retainFollowedSessions } from "../../../sync/session-follower";
import { NamedAvatar } from "../../../ui/avatar";
import type { TranscriptSegment } from "../model/model";
import { talkMark } from "../model/talk-mark";
import { readSession } from "../model/turns";
import {
  type AddressedMessage,
  addressedMessages,
  latestWorkingParticipant,
  type ParticipantReply,
  participantReplies,
  type ThreadChat,
  type WorkingParticipant,
  workingParticipants,
} from "./lists";

/** What the others in a thread do, as the chat of its lead shows it. */
export interface ThreadTeamView {
  /** The lead's name; null in every other chat. */
  readonly lead: string | null;
  readonly addressed: readonly AddressedMessage[];
  readonly replies: readonly ParticipantReply[];
  readonly working: readonly WorkingParticipant[];
  /** Whom the chat's stop button stops while the lead itself rests. */
  readonly stopTeammate: WorkingParticipant | null;
}

export const NO_TEAM: ThreadTeamView = {
  lead: null,
  addressed: [],
  replies: [],
  working: [],
  stopTeammate: null,
};

interface ThreadInput {
  readonly chatId: string;
  readonly events: EventLog;
  readonly segments?: readonly TranscriptSegment[] | undefined;
  readonly outgoing: readonly OutgoingEntry[];
}

const threadPlace = ({ thread_id, coworker_id }: Chat) => ({ threadId: thread_id, coworkerId: coworker_id });

interface ThreadMembers {
  readonly leadId: string;
  /** The chats of the thread, with the names of their coworkers. */
  readonly chats: readonly ThreadChat[];
}

/** Who works in the chat's thread; null for a chat outside any. */
function useThreadMembers(chatId: string): ThreadMembers | null {
  const threadId = useChatValue(chatId, threadPlace)?.threadId ?? null;
  const { text } = useI18n();
  const unknown = text("chat.team.unknownSender");
  const leadId = useStoreSelector(
    threadsStore,
    useCallback((threads) => threads.find(({ id }) => id === threadId)?.value.lead_coworker_id, [threadId]),
  );
  const names = useStoreSelector(coworkersStore, coworkerNames);
  const selectChats = useCallback(
    (rows: readonly { readonly id: string; readonly value: Chat }[]): readonly ThreadChat[] =>
      (threadId === null ? [] : rows)
        .filter(({ value }) => value.thread_id === threadId)
        .map(({ id, value }) => ({
          id,
          value: threadChatFields(value),
          name: names.find((coworker) => coworker.id === value.coworker_id)?.name ?? unknown,
        })),
    [threadId, names, unknown],
  );
  const chats = useStoreSelector(chatsStore, selectChats);
  return leadId === undefined ? null : { leadId, chats };
}

const threadChatFields = ({
  session_ids,
  active_session_id,
  started_by_message_id,
  coworker_id,
  limit_resume_keys,
}: Chat): ThreadChat["value"] => ({
  session_ids,
  active_session_id,
  started_by_message_id,
  coworker_id,
  ...(limit_resume_keys && { limit_resume_keys }),
});

export const coworkerNames = (
  rows: readonly { readonly id: string; readonly value: { readonly name: string } }[],
) => rows.map(({ id, value }) => ({ id, name: value.name }));

const NOBODY: readonly ThreadChat[] = [];

export function useThreadTeam({ chatId, events, segments, outgoing }: ThreadInput): ThreadTeamView {
  const members = useThreadMembers(chatId);
  const own = members?.chats.find(({ id }) => id === chatId);
  const isLead = own !== undefined && own.value.coworker_id === members?.leadId;
  const chats = isLead ? members.chats : NOBODY;
  const others = useMemo(() => chats.filter(({ id }) => id !== chatId), [chats, chatId]);
  const ids = useMemo(() => others.flatMap(({ value }) => value.session_ids), [others]);
  const joinedIds = ids.join();
  useEffect(() => retainFollowedSessions(joinedIds), [joinedIds]);
  const logs = useSessionLogs(ids);
  const statuses = useStableValue(useStatusesOf(ids).flatMap(workStatus));
  const ownLogs = (segments ?? [{ events }]).map((segment) => segment.events);
  const said = isLead ? [...ownLogs, ...logs].map(talkMark).join() : "";
  // biome-ignore lint/correctness/useExhaustiveDependencies: of the sessions, only what was said in them counts.
  const written = useMemo(() => {
    if (!isLead) return { addressed: NO_TEAM.addressed, replies: NO_TEAM.replies };
    const readings = ownLogs.map(readSession);
    const turns = readings.flatMap((reading) => reading.turns);
    const isKnown = (key: string) =>
      outgoing.some(({ message }) => message.key === key) ||
      readings.some(({ messages }) => messages.has(key));
    const logOf = new Map(ids.flatMap((id, index) => (logs[index] ? [[id, logs[index]] as const] : [])));
    return {
      addressed: addressedMessages(others, logOf, turns, isKnown),
      replies: participantReplies(others, logOf, turns),
    };
  }, [isLead, others, outgoing, said]);
  const team = useMemo((): ThreadTeamView => {
    if (!isLead) return NO_TEAM;
    const working = workingParticipants(others, new Map(statuses));
    return {
      lead: own?.name ?? null,
      ...written,
      working,
      stopTeammate: latestWorkingParticipant(working),
    };
  }, [isLead, own?.name, others, statuses, written]);
  return useStableValue(team);
}

type WorkStatus = Pick<SessionStatus, "state" | "started_at">;

/** The status changes with every event; what it says of who works hardly ever. */
function workStatus(status: SessionStatus | undefined): readonly (readonly [string, WorkStatus])[] {
  if (!status) return [];
  const { session_id, state, started_at } = status;
  return [[session_id, { state, started_at }]];
}

interface ThreadPerson {
  readonly id: string;
  readonly name: string;
}

export interface ThreadPeople {
  readonly lead: ThreadPerson | undefined;
  readonly others: readonly ThreadPerson[];
}

/** Everybody who works in the chat's thread; null for a chat outside any. */
export function useThreadPeople(chatId: string): ThreadPeople | null {
  const members = useThreadMembers(chatId);
  if (!members) return null;
  const names = new Map(members.chats.map(({ value, name }) => [value.coworker_id, name]));
  const people = [...names].map(([id, name]) => ({ id, name }));
  return {
    lead: people.find(({ id }) => id === members.leadId),
    others: people.filter(({ id }) => id !== members.leadId),
  };
}

/** Everybody who works in the chat's thread, the lead first. */
export function ThreadParticipants({ chatId }: { readonly chatId: string }) {
  const { text } = useI18n();
  const people = useThreadPeople(chatId);
  if (!people) return null;
  const { lead, others } = people;
  return (
    // biome-ignore lint/a11y/useSemanticElements: it groups pictures, not form fields.
    <span role="group" aria-label={text("chat.thread.participants")} className="flex shrink-0 gap-space-4">
      {[...(lead ? [lead] : []), ...others].map(({ id, name }) => (
        <NamedAvatar key={id} name={name} />
      ))}
    </span>
  );
}
