import type { Chat } from "@mivo/shared/records/chat";
import type { Coworker } from "@mivo/shared/records/coworker";
import type { OnboardingProposal, OnboardingProposals } from "@mivo/shared/records/onboarding-proposals";
import { stableSelection } from "../hooks/use-store";
import { memoizeByObject } from "../stores/memo";
import { getChats } from "../stores/records";

// What coworkers proposed to set up, and which of it still waits for the person.

/** The proposals that one reply made; they share a card. */
export type ProposalGroup = OnboardingProposals[number];
type ProposalState = Pick<Chat, "onboarding_apply" | "onboarding_dismissed">;
type ProposingChat = ProposalState & Pick<Chat, "onboarding_proposals">;
type OpenProposals = Readonly<Record<string, OnboardingProposals>>;

export const turnKey = ({ session_id, turn }: Pick<ProposalGroup, "session_id" | "turn">): string =>
  `${session_id}:${turn}`;

/** Whether the card still needs the person, or the Runtime has yet to finish what was approved. */
export function hasOpenOnboardingProposals(chat: ProposalState, group: ProposalGroup): boolean {
  if (chat.onboarding_dismissed?.includes(turnKey(group))) return false;
  return group.proposals.some(({ kind, proposal_id }) => {
    const entry = chat.onboarding_apply?.[proposal_id];
    if (entry?.status === "removed") return false;
    if (entry?.status !== "applied" || !entry.outcome?.accepted) return true;
    return kind === "task" && entry.handover?.chat_id === undefined;
  });
}

interface NewProject {
  readonly proposalId: string;
  readonly projectId: string;
}

/** The projects of a card into which the chat can still move. */
export function projectsToMoveTo(
  chat: Pick<Chat, "onboarding_apply" | "onboarding_move_dismissed" | "onboarding_moves">,
  group: ProposalGroup,
): readonly NewProject[] {
  const key = turnKey(group);
  const isMoved = Object.values(chat.onboarding_moves ?? {}).some(({ card_key }) => card_key === key);
  if (isMoved || chat.onboarding_move_dismissed?.includes(key)) return [];
  return group.proposals.flatMap(({ kind, proposal_id: proposalId }) => {
    const entry = chat.onboarding_apply?.[proposalId];
    const isThere = kind === "project" && entry?.status === "applied" && entry.outcome?.accepted;
    return isThere ? [{ proposalId, projectId: entry.id }] : [];
  });
}

export const openGroupsOf = memoizeByObject(
  (chat: ProposingChat): OnboardingProposals =>
    (chat.onboarding_proposals ?? []).filter((group) => hasOpenOnboardingProposals(chat, group)),
);

/** Chats without an open group are left out. */
export function openProposalsByChat(
  chats: readonly { readonly id: string; readonly value: Chat }[],
): OpenProposals {
  return Object.fromEntries(
    chats.flatMap(({ id, value }) => {
      const groups = openGroupsOf(value);
      return groups.length > 0 ? [[id, groups]] : [];
    }),
  );
}

export const getOpenProposals = stableSelection(getChats, openProposalsByChat);

/** What a proposal is called on screen. */
export function proposalName(
  proposal: OnboardingProposal,
  coworkers: readonly { readonly id: string; readonly value: Pick<Coworker, "name"> }[],
): string {
  if (proposal.kind !== "teammate_change") return proposal.name;
  const { name, coworker_id } = proposal;
  return name ?? coworkers.find(({ id }) => id === coworker_id)?.value.name ?? coworker_id;
}
