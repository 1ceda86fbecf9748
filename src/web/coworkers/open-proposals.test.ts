/*
 * Asks hasOpenOnboardingProposals about a card with one proposal, under different apply entries
 * keyed by proposal id. Each row gives the answer for a card that is not dismissed, and the same
 * card is then asked about once more as dismissed.
 */
import type { OnboardingProposal, ProposalEntries } from "@mivo/shared/records/onboarding-proposals";
import { expect, it } from "vitest";
import { hasOpenOnboardingProposals } from "./open-proposals";

const project: OnboardingProposal = { kind: "project", proposal_id: "garden", name: "Garden" };
const task: OnboardingProposal = {
  kind: "task",
  proposal_id: "beds",
  name: "Plan the beds",
  instructions: "Draw them",
  teammate: { id: "mia" },
  target: { proposal_id: "garden" },
};
const entry = (status: ProposalEntries[string]["status"], more: Partial<ProposalEntries[string]> = {}) => ({
  id: "record",
  status,
  ...more,
});
const key = "4b1e3a52-8f0f-4a0b-9d0e-2a7c5f0f6a11";
/**
 * An accepted outcome is enough to settle an applied project, while a task stays open until its
 * entry also has a handover with a chat_id.
 */
const told = { outcome: { key, text: "Done", accepted: true } };

it.each<[string, OnboardingProposal, ProposalEntries, boolean]>([
  ["nobody decided on yet", project, {}, true],
  ["that was removed", project, { garden: entry("removed") }, false],
  ["that failed", project, { garden: entry("failed") }, true],
  ["whose coworker has not heard of it", project, { garden: entry("applied") }, true],
  ["that is set up", project, { garden: entry("applied", told) }, false],
  ["whose task has no chat", task, { beds: entry("applied", told) }, true],
  [
    "whose task has a chat",
    task,
    { beds: entry("applied", { ...told, handover: { key, chat_id: "c" } }) },
    false,
  ],
])("knows whether a proposal %s needs the person", (_, proposal, onboarding_apply, isOpen) => {
  const group = { session_id: "ses", turn: 3, proposals: [proposal] };
  expect(hasOpenOnboardingProposals({ onboarding_apply }, group)).toBe(isOpen);
  // Session ses and turn 3 make the key ses:3. Dismissal is looked at before the entries, so it
  // closes the card even in rows that expect true.
  expect(hasOpenOnboardingProposals({ onboarding_apply, onboarding_dismissed: ["ses:3"] }, group)).toBe(
    false,
  );
});
