import { canHoldLimitProposal } from "@mivo/shared/records/limit-change";
import { stableSelection } from "../hooks/use-store";
import { getChats } from "../stores/records";

/** The chats in which a coworker proposes other limits, which the person has yet to save or to decline. */
export const getLimitProposals = stableSelection(getChats, (chats): readonly string[] =>
  chats.flatMap(({ id, value }) =>
    value.limit_proposal && canHoldLimitProposal(value, value.limit_proposal.scope) ? [id] : [],
  ),
);
