import type { Chat } from "@mivo/shared/records/chat";
import { MAX_RECORD_BYTES } from "@mivo/shared/records/envelope";
import type {
  OnboardingProposal,
  OnboardingProposals,
  ProposalEntries,
} from "@mivo/shared/records/onboarding-proposals";
import type { ProposalGroupKey } from "@mivo/shared/runtime/protocol/tools/proposals";
import type { Records } from "../records/records";
import { refuse } from "../refusal";

// The card of a chat: what one reply proposed, and how each proposal went. The chat's record holds both.

export type Group = OnboardingProposals[number];
export type Entry = ProposalEntries[string];
type Reserve = Pick<Entry, "id">;

export const cardKey = ({ session_id, turn }: Pick<Group, "session_id" | "turn">): string =>
  `${session_id}:${turn}`;

export function readChat(records: Records, id: string): Chat {
  const chat = records.read("chats", id)?.value;
  return chat ?? refuse("path_not_found", "The chat does not exist", { chat_id: id });
}

export function changeChat(records: Records, id: string, change: (chat: Chat) => Chat): void {
  records.write("chats", id, change(readChat(records, id)));
}

/** For what the person and Mivo note in the chat later, such as what became of each proposal. */
const ROOM_BYTES = 64 * 1024;

/** The same with what a coworker proposes. Where that left no room, the person could not even approve it. */
export function addToChat(records: Records, id: string, change: (chat: Chat) => Chat): void {
  const changed = change(readChat(records, id));
  if (Buffer.byteLength(JSON.stringify(changed)) > MAX_RECORD_BYTES - ROOM_BYTES)
    refuse("value_too_large", "This chat can hold no more proposals. Propose less, or in a new chat.");
  records.write("chats", id, changed);
}

export function findGroup(chat: Chat, key: ProposalGroupKey): Group {
  const group = chat.onboarding_proposals?.find((known) => cardKey(known) === cardKey(key));
  return group ?? refuse("invalid_params", "The chat has no such proposals", { turn: key.turn });
}

/** Changes how some of the proposals stand. */
export function changeEntries(
  records: Records,
  chatId: string,
  entries: Readonly<Record<string, (entry: Entry | undefined) => Entry>>,
): void {
  changeChat(records, chatId, (chat) => {
    const known = chat.onboarding_apply ?? {};
    const changed = Object.entries(entries).map(([id, change]) => [id, change(known[id])]);
    return { ...chat, onboarding_apply: { ...known, ...Object.fromEntries(changed) } };
  });
}

/** The entry with another status; what only an earlier status meant goes. */
export const withStatus = (
  { dependency: _, ...entry }: Partial<Entry> & Reserve,
  status: Entry["status"],
): Entry => ({ ...entry, status });

/** Shows a card again that the person had left, for what came later: those of its proposals that they had seen are gone. */
export function reopenCard(
  records: Records,
  key: ProposalGroupKey,
  seen: readonly OnboardingProposal[],
): void {
  const remove = ({ proposal_id: id }: OnboardingProposal) => [
    id,
    (entry: Entry | undefined) =>
      entry?.status === "applied" ? entry : withStatus({ id, ...entry }, "removed"),
  ];
  changeEntries(records, key.chat_id, Object.fromEntries(seen.map(remove)));
  changeChat(records, key.chat_id, (chat) => ({
    ...chat,
    onboarding_dismissed: (chat.onboarding_dismissed ?? []).filter((card) => card !== cardKey(key)),
  }));
}

/** The proposal and the tasks that are for nobody, or nowhere, without it. */
export const withItsTasks = (chat: Chat, proposalId: string): readonly string[] => [
  proposalId,
  ...(chat.onboarding_proposals ?? [])
    .flatMap(({ proposals }) => proposals)
    .filter(
      (each) =>
        each.kind === "task" &&
        [each.teammate, each.target].some(
          (named) => "proposal_id" in named && named.proposal_id === proposalId,
        ),
    )
    .map(({ proposal_id }) => proposal_id),
];

type ProposedProject = Extract<OnboardingProposal, { readonly kind: "project" }>;

/** The next project whose folder the person has to choose. */
export const projectWithoutFolder = (
  proposals: readonly OnboardingProposal[],
  entries: ProposalEntries,
  isUsable: (folder: string) => boolean,
): ProposedProject | undefined =>
  proposals.find((proposal): proposal is ProposedProject => {
    const { status = "reserved", folder } = entries[proposal.proposal_id] ?? {};
    return (
      proposal.kind === "project" && status === "reserved" && (folder === undefined || !isUsable(folder))
    );
  });

type Named = { readonly id: string } | { readonly proposal_id: string };

/** The record that a reference means: its id, or the proposal that has to be set up first. */
export function resolve(
  reference: Named,
  entries: ProposalEntries,
): { readonly id: string } | { readonly missing: string } {
  if ("id" in reference) return reference;
  const entry = entries[reference.proposal_id];
  return entry?.status === "applied" ? { id: entry.id } : { missing: reference.proposal_id };
}
