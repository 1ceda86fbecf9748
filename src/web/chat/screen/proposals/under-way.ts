import { reportHandledError } from "@mivo/shared/report/handled";
import type { ProposalGroup } from "../../../coworkers/open-proposals";
import { turnKey } from "../../../coworkers/open-proposals";
import { getTextLocale } from "../../../i18n/store";
import { createKeyedStore, useKeyedStore } from "../../../stores/keyed-store";
import { onAppDataReset } from "../../../stores/lifecycle";
import {
  type AskForFolder,
  approveProposals,
  callAppProposals,
  followApproval,
  type ProposalResult,
  type ProposedProject,
} from "./approve";

// What the person set off on a card. It goes on while the card is off the screen.

export interface FolderQuestion {
  readonly project: ProposedProject;
  readonly index: number;
  readonly count: number;
  readonly answer: (choosesNow: boolean) => void;
}

interface CardState {
  readonly applying: boolean;
  /** The person's yes was followed to its end; what that changed may still be on its way to the page. */
  readonly approved: boolean;
  /** The proposal that is being set up. */
  readonly busy: string | null;
  readonly question: FolderQuestion | null;
  /** What came of the last action. */
  readonly result: ProposalResult;
}

const IDLE: CardState = { applying: false, approved: false, busy: null, question: null, result: true };
const states = createKeyedStore<CardState>();
onAppDataReset(states.clear);

const keyOf = (chatId: string, group: ProposalGroup) => `${chatId} ${turnKey(group)}`;

export const useCardState = (chatId: string, group: ProposalGroup): CardState =>
  useKeyedStore(states, keyOf(chatId, group)) ?? IDLE;

/** What a card's buttons do. */
export interface ProposalServices {
  readonly apply: typeof approveProposals;
  readonly dismiss: (chatId: string, group: ProposalGroup) => Promise<ProposalResult>;
  readonly remove: (chatId: string, group: ProposalGroup, proposalId: string) => Promise<ProposalResult>;
}

const isOk = (answer: { readonly ok: boolean } | null) => answer?.ok === true;

export const PROPOSAL_SERVICES: ProposalServices = {
  apply: approveProposals,
  dismiss: async (chatId, group) =>
    isOk(
      await callAppProposals("dismiss", chatId, group, {
        proposal_ids: group.proposals.map(({ proposal_id }) => proposal_id),
      }),
    ),
  remove: async (chatId, group, proposal_id) =>
    isOk(await callAppProposals("remove", chatId, group, { proposal_id })),
};

/** The person's actions on one card. Nothing here fails: the card's state tells what came of it. */
export function proposalActions(chatId: string, group: ProposalGroup, services: ProposalServices) {
  const key = keyOf(chatId, group);
  const change = (fields: Partial<CardState>) => states.set(key, { ...(states.get(key) ?? IDLE), ...fields });

  async function attempt(action: () => Promise<ProposalResult>, isApproval = false): Promise<void> {
    const result = await action().catch((error: unknown) => {
      reportHandledError(error, { site: "proposals.apply" });
      return false;
    });
    change({ applying: false, approved: isApproval && result === true, busy: null, question: null, result });
  }

  const askForFolder: AskForFolder = (project, index, count) =>
    new Promise((resolve) => {
      const answer = (choosesNow: boolean) => {
        change({ question: null });
        resolve(choosesNow);
      };
      change({ question: { project, index, count, answer } });
    });

  return {
    async approve(): Promise<void> {
      if (states.get(key)?.applying) return;
      change({ applying: true, result: true });
      await attempt(
        () => services.apply(chatId, group, askForFolder, (busy) => change({ busy }), getTextLocale()),
        true,
      );
    },
    /** After a reload: shows what the Runtime is still doing. */
    async follow(): Promise<void> {
      if (states.get(key)) return;
      change({});
      await attempt(() => followApproval(chatId, group, () => change({ applying: true })));
    },
    dismiss: () => attempt(() => services.dismiss(chatId, group)),
    remove: (proposalId: string) => attempt(() => services.remove(chatId, group, proposalId)),
  };
}
