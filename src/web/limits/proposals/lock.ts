import type { LimitProposal } from "@mivo/shared/records/limit-change";
import { createKeyedStore, useKeyedStore } from "../../stores/keyed-store";
import { onAppDataReset } from "../../stores/lifecycle";

/** What the person decided about a proposal and is being done. */
const underWay = createKeyedStore<symbol>();
onAppDataReset(underWay.clear);

const keyOf = (chatId: string, proposal: LimitProposal) => JSON.stringify([chatId, proposal]);

/** Lets one decision about a proposal run at a time; gives what ends it, or null while another one runs. */
export function lockProposalAction(chatId: string, proposal: LimitProposal): (() => void) | null {
  const key = keyOf(chatId, proposal);
  if (underWay.get(key)) return null;
  const token = Symbol();
  underWay.set(key, token);
  return () => {
    if (underWay.get(key) === token) underWay.set(key, undefined);
  };
}

export const useProposalActionLocked = (chatId: string, proposal: LimitProposal | null): boolean =>
  useKeyedStore(underWay, proposal && keyOf(chatId, proposal)) !== undefined;
