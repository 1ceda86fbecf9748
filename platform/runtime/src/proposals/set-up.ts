/*
 * Turns one approved proposal for a project, a teammate or a change to a teammate into records.
 * The chat's entry supplies the reserved id and, for a project, the folder; it moves to "applied"
 * in the same transaction as the records are written. A refusal on the way undoes both and leaves
 * the entry for the caller to mark.
 */
import type { Chat } from "@mivo/shared/records/chat";
import type { OnboardingProposal } from "@mivo/shared/records/onboarding-proposals";
import type { RuntimeContext } from "../context";
import { LIMITS } from "../limits/binding-limits";
import { refuse } from "../refusal";
import { changeEntries, type Entry, readChat, withStatus } from "./card";
import { isOnGround, noteGround, type TeammateChange } from "./ground";

type Kind<K extends OnboardingProposal["kind"]> = Extract<OnboardingProposal, { readonly kind: K }>;
/** What is a matter of records alone. A task needs a chat. */
export type RecordProposal = Exclude<OnboardingProposal, Kind<"task">>;

/** Makes or changes the record that is proposed, and notes it with the chat: both or neither. */
export function setUpRecord(context: RuntimeContext, chatId: string, proposal: RecordProposal): void {
  const { database, records } = context;
  // An immediate transaction takes the right to write at once, so no other writer comes between
  // reading the status and changing it.
  database
    .transaction(() => {
      const entry = readChat(records, chatId).onboarding_apply?.[proposal.proposal_id];
      if (!entry) throw new Error("The proposal was not approved");
      // Already applied, or no longer wanted: repeating the call changes nothing.
      if (entry.status !== "reserved") return;
      write(context, chatId, proposal, entry);
      changeEntries(records, chatId, { [proposal.proposal_id]: () => withStatus(entry, "applied") });
    })
    .immediate();
}

function write(context: RuntimeContext, chatId: string, proposal: RecordProposal, entry: Entry): void {
  const { records, workFolders, now } = context;
  const { organization_id, user_id, coworker_id } = readChat(records, chatId);
  const owner = { version: 1, organization_id, user_id } as const;
  switch (proposal.kind) {
    case "project": {
      const { folder } = entry;
      // Checked again because time, or even a restart, may lie between the approval and this
      // moment.
      if (folder === undefined || !workFolders.allows(folder))
        refuse("path_not_found", "The project's folder is gone", { folder });
      records.write("projects", entry.id, { ...owner, name: proposal.name, folder, group_id: null });
      return;
    }
    case "teammate": {
      const { name, instructions, limits = [] } = proposal;
      records.write("coworkers", entry.id, { ...owner, name, instructions, engine: null, model: null });
      const created_at = new Date(now()).toISOString();
      const common = { ...owner, project_id: null, created_at, policy: null };
      // Limits are numbered from 1 after the teammate's id. The ids set last win over fields of
      // the limit, so it is bound to the new teammate and names this chat's coworker as its
      // source.
      for (const [index, limit] of limits.entries())
        records.write(LIMITS, `${entry.id}-${index + 1}`, {
          ...common,
          ...limit,
          coworker_id: entry.id,
          source_coworker_id: coworker_id,
        });
      return;
    }
    case "teammate_change": {
      const { coworker_id: id, name, instructions } = proposal;
      const teammate = records.read("coworkers", id)?.value;
      if (!teammate) refuse("path_not_found", "The teammate does not exist any more", { coworker_id: id });
      // The change was proposed for the teammate as it then was; what has been written since must
      // not be lost.
      if (!isOnGround(records, proposal, teammate))
        refuse("record_version_conflict", "The teammate has changed since", { coworker_id: id });
      // Found before the write, while the teammate still is what these changes were made for. A
      // change that had lost its ground already stays out and will be refused.
      const others = changesOf(readChat(records, chatId), id).filter((other) =>
        isOnGround(records, other, teammate),
      );
      // A name or text that is absent leaves the present one in place.
      const changed = { ...teammate, ...(name && { name }), ...(instructions && { instructions }) };
      records.write("coworkers", id, changed);
      // The person has seen these beside each other.
      for (const other of others) noteGround(records, other, changed);
    }
  }
}

/**
 * Looks through all cards of the chat, since changes to one teammate may lie on several.
 */
const changesOf = ({ onboarding_proposals = [] }: Chat, coworkerId: string): readonly TeammateChange[] =>
  onboarding_proposals
    .flatMap(({ proposals }) => proposals)
    .filter((each) => each.kind === "teammate_change" && each.coworker_id === coworkerId) as TeammateChange[];
