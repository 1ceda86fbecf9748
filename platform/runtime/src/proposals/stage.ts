import type { Chat } from "@mivo/shared/records/chat";
import type { OnboardingProposal, Reference } from "@mivo/shared/records/onboarding-proposals";
import { structurallyEqual } from "@mivo/shared/values/equality";
import type { RuntimeContext } from "../context";
import { refuse } from "../refusal";
import { addToChat, cardKey, readChat, reopenCard } from "./card";
import { noteGround } from "./ground";

type WithoutId<Proposal> = Proposal extends unknown ? Omit<Proposal, "proposal_id"> : never;
export type NewProposal = WithoutId<OnboardingProposal>;

/** Puts what a coworker proposes on the card of its reply; gives the proposal's id. The same one twice is one. */
export async function stageProposal(
  context: RuntimeContext,
  session: string,
  proposed: NewProposal,
): Promise<string> {
  const { database, records, sessions } = context;
  const chatId = sessions.placeOf(session)?.id;
  if (chatId === undefined)
    refuse("invalid_state", "Only in a chat with the person you can propose something");
  const chat = readChat(records, chatId);
  const proposal = withKnownReferences(context, chat, proposed);
  // What a helper proposes stands with the work that it does for.
  const session_id = chat.session_ids.includes(session) ? session : chat.active_session_id;
  const card = { session_id, turn: sessions.status(session_id)?.turns ?? 0 };
  const groups = chat.onboarding_proposals ?? [];
  const group = groups.find((known) => cardKey(known) === cardKey(card)) ?? { ...card, proposals: [] };
  const same = group.proposals.find(({ proposal_id: _, ...known }) => structurallyEqual(known, proposal));
  if (same) return same.proposal_id;
  const proposal_id = crypto.randomUUID();
  const staged = { ...proposal, proposal_id } as OnboardingProposal;
  const teammate =
    staged.kind === "teammate_change" ? records.read("coworkers", staged.coworker_id)?.value : null;
  const stage = database.transaction(() => {
    addToChat(records, chatId, (current) => ({
      ...current,
      onboarding_proposals: [
        ...groups.filter((known) => known !== group),
        { ...group, proposals: [...group.proposals, staged] },
      ],
    }));
    if (staged.kind === "teammate_change" && teammate) noteGround(records, staged, teammate);
    if (chat.onboarding_dismissed?.includes(cardKey(card)))
      reopenCard(records, { chat_id: chatId, ...card }, group.proposals);
  });
  stage.immediate();
  return proposal_id;
}

/** The proposal with its references checked. Coworkers may name a teammate or a project in place of its id. */
function withKnownReferences(context: RuntimeContext, chat: Chat, proposal: NewProposal): NewProposal {
  const find = (kind: "teammate" | "project", reference: Reference): Reference => {
    if ("id" in reference) return { id: findRecord(context, chat, kind, reference.id) };
    const known = (chat.onboarding_proposals ?? []).flatMap(({ proposals }) => proposals);
    const { proposal_id } = reference;
    const isWanted = chat.onboarding_apply?.[proposal_id]?.status !== "removed";
    return isWanted && known.some((other) => other.proposal_id === proposal_id && other.kind === kind)
      ? reference
      : refuse("invalid_params", `There is no proposed ${kind} ${proposal_id}`);
  };
  if (proposal.kind === "teammate_change")
    return { ...proposal, coworker_id: findRecord(context, chat, "teammate", proposal.coworker_id) };
  if (proposal.kind !== "task") return proposal;
  const { teammate, target } = proposal;
  return {
    ...proposal,
    teammate: find("teammate", teammate),
    target: "coworker_folder" in target ? target : find("project", target),
  };
}

interface NamedRow {
  readonly id: string;
  readonly name: string;
}

const OWN_RECORDS = `
  SELECT id, value_json ->> '$.name' AS name FROM app_records
  WHERE collection = ? AND value_json IS NOT NULL AND value_json ->> '$.archived' IS NOT 1
    AND value_json ->> '$.organization_id' IS ? AND value_json ->> '$.user_id' IS ?
  ORDER BY created_at`;

/** The id of a person's record, by that or by its name. */
function findRecord(
  { database }: RuntimeContext,
  { organization_id, user_id }: Chat,
  kind: "teammate" | "project",
  wanted: string,
): string {
  const collection = kind === "teammate" ? "coworkers" : "projects";
  const rows = database
    .prepare<[string, string | null, string | null], NamedRow>(OWN_RECORDS)
    .all(collection, organization_id, user_id);
  const name = wanted.trim().toLowerCase();
  const found = rows.find(({ id }) => id === wanted) ?? rows.find((row) => row.name.toLowerCase() === name);
  const known = rows.map((row) => `${row.name} (${row.id})`).join(", ") || "none";
  return found?.id ?? refuse("path_not_found", `There is no ${kind} ${wanted}; there are: ${known}`);
}
