/*
 * Checks the card model and its row text against plain records, without a store or a rendered
 * card. The chats are cast because they hold only the fields that the functions under test read.
 */
import type { Chat } from "@mivo/shared/records/chat";
import { expect, it } from "vitest";
import { proposalRows, rowText, withFormer } from "./rows";

it("shows what is hidden in a proposal", () => {
  const instructions = "Pay \u202eann\u202c";
  const proposal = { kind: "teammate", proposal_id: "p", name: "An\u200bna", instructions } as const;
  const group = { session_id: "ses_1", turn: 1, proposals: [proposal] };
  const chat = { coworker_id: "ada", title: "Hi", onboarding_proposals: [group] } as unknown as Chat;
  // The doubled backslashes expect the written-out escape as visible text, not the hidden
  // character itself.
  expect(proposalRows(chat, group).rows[0]?.proposal).toMatchObject({
    name: "An\\u{200b}na",
    instructions: "Pay \\u{202e}ann\\u{202c}",
  });
});

it("shows what was set up of a card whose rest the person left", () => {
  const proposals = ["Flora", "Basil"].map(
    (name) => ({ kind: "teammate", proposal_id: name, name, instructions: "Help" }) as const,
  );
  const group = { session_id: "ses_1", turn: 1, proposals };
  // The entry has to equal turnKey of the group, here session ses_1 and turn 1, or the card would
  // not count as dismissed.
  const chat = { onboarding_proposals: [group], onboarding_dismissed: ["ses_1:1"] } as unknown as Chat;
  expect(proposalRows(chat, group)).toMatchObject({ dismissed: true, rows: [{}, {}] });
  const onboarding_apply = { Flora: { id: "flora", status: "applied" } } as const;
  // One applied proposal is enough to turn dismissed off, and the rows shrink to the applied ones,
  // so Basil, who has no entry, drops out.
  const { dismissed, complete, rows } = proposalRows({ ...chat, onboarding_apply }, group);
  expect([dismissed, complete, rows.map(({ proposal }) => proposal.proposal_id)]).toEqual([
    false,
    true,
    ["Flora"],
  ]);
});

it("calls what is gone by a name, never by its id", () => {
  const task = { kind: "task", proposal_id: "t", name: "Count", instructions: "Count the beds" } as const;
  const proposal = { ...task, teammate: { id: "flora" }, target: { id: "garden" } };
  const former = { teammate: () => "Flora", project: () => "a removed project" };
  // Both lists are empty, so flora and garden each get an added row named by former; without it
  // the ids themselves would be shown.
  const names = withFormer({ proposals: [proposal], coworkers: [], projects: [] }, former);
  const text = (_: string, values?: object) => Object.values(values ?? {}).join(" in ");
  expect(rowText(proposal, names, text as never)).toBe("Flora in a removed project · Count the beds");
});
