import { describe, expect, it } from "vitest";
import { HardLimitSchema } from "./hard-limit";
import { canHoldLimitProposal, LimitProposalSchema } from "./limit-change";

const owned = { version: 1, organization_id: "org", user_id: "user", text: "No mail" };

it("a hard limit binds either a coworker or a project", () => {
  const binds = (coworker_id: string | null, project_id: string | null) =>
    HardLimitSchema.safeParse({ ...owned, coworker_id, project_id }).success;
  expect([binds("mia", null), binds(null, "a")]).toEqual([true, true]);
  expect([binds("mia", "a"), binds(null, null)]).toEqual([false, false]);
});

describe("a limit proposal", () => {
  const add = { kind: "add", text: " No mail ", mode: "enforced" };
  const accepts = (changes: unknown[]) =>
    LimitProposalSchema.safeParse({ scope: "coworker", changes }).success;

  it("holds as many changes as fit into a record", () => {
    const removals = Array.from({ length: 9710 }, (_, id) => ({ kind: "remove", id: `${id}` }));
    expect(accepts(removals.slice(1))).toBe(true);
    expect(accepts(removals)).toBe(false);
    expect(accepts([])).toBe(false);
  });

  it("changes each limit once, and may add the same text twice", () => {
    expect(accepts([add, add])).toBe(true);
    expect(
      accepts([
        { ...add, kind: "edit", id: "a" },
        { kind: "remove", id: "a" },
      ]),
    ).toBe(false);
    expect(accepts([{ ...add, text: "  " }])).toBe(false);
  });

  const change = { training: "change", project_id: "a", change_context: { projectId: "a" } } as const;
  const opened = { training: null, project_id: null, first_message_app_owned: true } as const;

  it.each([
    ["an archived chat", { ...change, archived: true }, false, false],
    ["a change chat in its project", change, true, true],
    ["a change chat moved to another project", { ...change, project_id: "b" }, true, false],
    ["a change chat without a project", { ...change, project_id: null, change_context: {} }, true, false],
    ["the first chat with a coworker", opened, true, false],
    ["a scheduled run", { ...opened, scheduled_for: "2026-01-01T10:00" }, false, false],
    ["a chat that the person opened", { ...opened, first_message_app_owned: undefined }, false, false],
    ["no chat", undefined, false, false],
  ])("in %s", (_name, chat, coworker, project) => {
    expect(canHoldLimitProposal(chat, "coworker")).toBe(coworker);
    expect(canHoldLimitProposal(chat, "project")).toBe(project);
  });
});
