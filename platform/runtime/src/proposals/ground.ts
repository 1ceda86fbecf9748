import { digestOf } from "@mivo/node/digest";
import type { Coworker } from "@mivo/shared/records/coworker";
import type { OnboardingProposal } from "@mivo/shared/records/onboarding-proposals";
import { z } from "zod";
import type { Records } from "../records/records";

export type TeammateChange = Extract<OnboardingProposal, { readonly kind: "teammate_change" }>;

/** By proposal: a digest of the words that it would replace, as they stood when it was made. */
const GROUNDS = "_proposal_grounds";

const digestOfReplaced = ({ name, instructions }: TeammateChange, now: Coworker): string =>
  digestOf(JSON.stringify([name && now.name, instructions && now.instructions]));

export const noteGround = (records: Records, change: TeammateChange, now: Coworker): void =>
  void records.put(GROUNDS, change.proposal_id, digestOfReplaced(change, now));

/** Whether nobody has written anything since that the change would replace. */
export function isOnGround(records: Records, change: TeammateChange, now: Coworker): boolean {
  const ground = records.own(GROUNDS, change.proposal_id, z.string());
  // An earlier version noted none.
  return ground === null || ground.value === digestOfReplaced(change, now);
}
