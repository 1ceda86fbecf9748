import type { Chat } from "@mivo/shared/records/chat";
import { type ReactNode, useMemo } from "react";
import { type ProposalGroup, turnKey } from "../../../coworkers/open-proposals";
import type { EventLog } from "../../../stores/event-log";
import { useChatValue } from "../../../stores/records";
import { useOpenChat } from "../../open/open-chat";
import { BESIDE_AVATAR_CLASS } from "../../transcript/bubble-classes";
import type { TranscriptTurn } from "../../transcript/model/model";
import { readSession } from "../../transcript/model/turns";
import { ProposalSummary } from "./card";
import { MoveToProjectCard } from "./move-to-project";

/** What stands between turns, by the index of the turn before which it does; their number is behind the last. */
export type SlotViews = ReadonlyMap<number, ReactNode>;

interface PlacedGroup {
  readonly group: ProposalGroup;
  /** The messages that told the coworker what came of its proposals. */
  readonly keys: readonly string[];
}

const NO_GROUPS: readonly PlacedGroup[] = [];

const placedGroups = ({ onboarding_proposals, onboarding_apply }: Chat): readonly PlacedGroup[] =>
  onboarding_proposals?.map((group) => ({
    group,
    keys: group.proposals.flatMap(({ proposal_id }) => {
      const entry = onboarding_apply?.[proposal_id];
      return entry?.status === "applied" && entry.outcome?.accepted ? [entry.outcome.key] : [];
    }),
  })) ?? NO_GROUPS;

type Message = { readonly key?: string; readonly delivery?: { readonly key: string } } | null;

/** The last turn in which the coworker answered one of these messages; -1: none. */
function answeredTurn(keys: readonly string[], turns: readonly TranscriptTurn[], from: number): number {
  if (keys.length === 0) return -1;
  const isMeant = (message: Message) =>
    [message?.key, message?.delivery?.key].some((key) => key !== undefined && keys.includes(key));
  // Nothing of earlier turns is read: their items are made only for who asks.
  for (let index = turns.length - 1; index >= from; index -= 1) {
    const turn = turns[index];
    if (!turn) continue;
    const { user, items } = turn;
    const isOpener = isMeant(user) || items.some((item) => item.type === "input" && isMeant(item.message));
    if (isOpener && turn.text !== "") return index;
  }
  return -1;
}

/** Adds each card behind the turn that proposed it, and the offer to move behind the coworker's word on it. */
function placeProposalGroups(
  chatId: string,
  groups: readonly PlacedGroup[],
  turns: readonly TranscriptTurn[],
  slots: SlotViews,
  turnOf: (group: ProposalGroup) => number,
): SlotViews {
  const placed = new Map(slots);
  const add = (slot: number, key: string, view: ReactNode) =>
    placed.set(
      slot,
      <>
        {placed.get(slot)}
        <div key={key} className={`empty:hidden ${BESIDE_AVATAR_CLASS}`}>
          {view}
        </div>
      </>,
    );
  const places = groups.map((placedGroup) => ({ ...placedGroup, turn: turnOf(placedGroup.group) }));
  for (const { group, turn } of places) {
    const view = <ProposalSummary chatId={chatId} group={group} />;
    add(turn === -1 ? turns.length : turn + 1, turnKey(group), view);
  }
  for (const { group, keys, turn } of places) {
    const answered = answeredTurn(keys, turns, turn + 1);
    if (answered === -1) continue;
    add(answered + 1, `move:${turnKey(group)}`, <MoveToProjectCard chatId={chatId} group={group} />);
  }
  return placed;
}

/** Where the turn stands that made the proposals; -1: it is not shown. `begun`: how many turns the session had. */
function proposingTurn(
  { session_id, turn }: ProposalGroup,
  turns: readonly TranscriptTurn[],
  { events, begun }: { readonly events: EventLog; readonly begun: number },
): number {
  // Only the turns of a chat with several sessions say where they come from.
  if (turns.some(({ origin }) => origin))
    return turns.findIndex(({ origin }) => origin?.sessionId === session_id && origin.turn === turn);
  const missing = events.at(0)?.seq === 1 ? 0 : Math.max(0, begun - readSession(events).turns.length);
  const index = turn - 1 - missing;
  return index < turns.length ? index : -1;
}

const NO_SLOTS: SlotViews = new Map();

/** The proposal cards of the open chat. */
export function useProposalSlots(): SlotViews {
  const { chatId, source, model } = useOpenChat();
  const groups = useChatValue(chatId, placedGroups) ?? NO_GROUPS;
  const { events } = source;
  const begun = source.status?.turns ?? 0;
  const { turns } = model;
  return useMemo(() => {
    if (groups.length === 0) return NO_SLOTS;
    const turnOf = (group: ProposalGroup) => Math.max(-1, proposingTurn(group, turns, { events, begun }));
    return placeProposalGroups(chatId, groups, turns, NO_SLOTS, turnOf);
  }, [chatId, groups, turns, events, begun]);
}
