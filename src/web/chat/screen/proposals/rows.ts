import type { Chat } from "@mivo/shared/records/chat";
import type { OnboardingProposal, ProposalEntries } from "@mivo/shared/records/onboarding-proposals";
import { withAllHiddenShown } from "@mivo/shared/values/hidden-characters";
import {
  hasOpenOnboardingProposals,
  type ProposalGroup,
  proposalName,
  turnKey,
} from "../../../coworkers/open-proposals";
import type { I18n } from "../../../i18n/use-i18n";

// What a card of proposals shows, from the chat's record.

type Text = I18n["text"];
type Status = ProposalEntries[string]["status"];

export interface ProposalRow {
  readonly proposal: OnboardingProposal;
  readonly status: Status;
  /** What the person chose for a project. */
  readonly folder: string | undefined;
  /** The proposal that has to be set up first. */
  readonly dependency: string | undefined;
  readonly handoverChatId: string | undefined;
}

export interface ProposalCardModel {
  readonly coworkerId: string;
  readonly title: string;
  /** Those of all the chat's cards, which may refer to each other. */
  readonly proposals: readonly OnboardingProposal[];
  /** The person wanted none of it. */
  readonly dismissed: boolean;
  readonly complete: boolean;
  /** Some of it was approved, and not all of it is done. */
  readonly begun: boolean;
  /** Without those that the person removed, or left when the others were set up. */
  readonly rows: readonly ProposalRow[];
}

export function proposalRows(chat: Chat, group: ProposalGroup): ProposalCardModel {
  const rows = group.proposals.map((proposal): ProposalRow => {
    const entry = chat.onboarding_apply?.[proposal.proposal_id];
    return {
      proposal: withAllHiddenShown(proposal),
      status: entry?.status ?? "reserved",
      folder: proposal.kind === "project" ? entry?.folder : undefined,
      dependency: entry?.dependency,
      handoverChatId: entry?.handover?.chat_id,
    };
  });
  const complete = !hasOpenOnboardingProposals(chat, group);
  const isLeft = chat.onboarding_dismissed?.includes(turnKey(group)) ?? false;
  const done = rows.filter(({ status }) => status === "applied");
  const dismissed = isLeft && done.length === 0;
  const isKnown = ({ proposal, status }: ProposalRow) =>
    status !== "removed" && chat.onboarding_apply?.[proposal.proposal_id] !== undefined;
  return {
    coworkerId: chat.coworker_id,
    title: chat.title,
    proposals: withAllHiddenShown((chat.onboarding_proposals ?? []).flatMap(({ proposals }) => proposals)),
    dismissed,
    complete,
    begun: !complete && rows.some(isKnown),
    rows: isLeft && !dismissed ? done : rows.filter(({ status }) => status !== "removed"),
  };
}

interface Row<Value> {
  readonly id: string;
  readonly value: Value;
}

type NamedRow = Row<{ readonly name: string }>;

/** Where the names of what proposals refer to come from. */
export interface NameSources {
  readonly proposals: readonly OnboardingProposal[];
  readonly coworkers: readonly NamedRow[];
  readonly projects: readonly NamedRow[];
}

/** The same with what is gone by now, for which `former` has a name. */
export function withFormer(
  { proposals, coworkers, projects }: NameSources,
  former: Readonly<Record<"teammate" | "project", (id: string) => string>>,
): NameSources {
  const withAll = (
    rows: readonly NamedRow[],
    ids: readonly (string | undefined)[],
    nameOfGone: (id: string) => string,
  ) => [
    ...rows,
    ...ids
      .filter((id) => id !== undefined && !rows.some((row) => row.id === id))
      .map((id = "") => ({ id, value: { name: nameOfGone(id) } })),
  ];
  const idIn = (reference: object) => ("id" in reference ? String(reference.id) : undefined);
  const tasks = proposals.filter((each): each is Task => each.kind === "task");
  const teammates = [
    ...proposals.map((each) => (each.kind === "teammate_change" ? each.coworker_id : undefined)),
    ...tasks.map(({ teammate }) => idIn(teammate)),
  ];
  return {
    proposals,
    coworkers: withAll(coworkers, teammates, former.teammate),
    projects: withAll(
      projects,
      tasks.map(({ target }) => idIn(target)),
      former.project,
    ),
  };
}

export function proposedName(id: string, { proposals, coworkers }: NameSources): string {
  const proposal = proposals.find(({ proposal_id }) => proposal_id === id);
  return proposal ? proposalName(proposal, coworkers) : id;
}

type Task = Extract<OnboardingProposal, { readonly kind: "task" }>;
type Named = Task["teammate"];

const nameOf = (reference: Named, records: readonly NamedRow[], names: NameSources) =>
  "proposal_id" in reference
    ? proposedName(reference.proposal_id, names)
    : (records.find(({ id }) => id === reference.id)?.value.name ?? reference.id);

export const teammateName = ({ teammate }: Task, names: NameSources): string =>
  nameOf(teammate, names.coworkers, names);

/** Null for the teammate's own folder. */
export const targetName = ({ target }: Task, names: NameSources): string | null =>
  "coworker_folder" in target ? null : nameOf(target, names.projects, names);

export function rowText(proposal: OnboardingProposal, names: NameSources, text: Text): string {
  switch (proposal.kind) {
    case "project": {
      const { suggested_folder: folder } = proposal;
      return folder === undefined
        ? text("chat.proposal.projectAnywhere")
        : text("chat.proposal.project", { folder });
    }
    case "teammate": {
      const { limits = [] } = proposal;
      // The line goes on behind them.
      const instructions = proposal.instructions.replace(/\.$/, "");
      return limits.length > 0
        ? text("chat.proposal.teammateLimits", { instructions, count: limits.length })
        : text("chat.proposal.teammate", { instructions });
    }
    case "teammate_change":
      return text("chat.proposal.change", {
        // As the person knows them, also where the name is what changes.
        name: nameOf({ id: proposal.coworker_id }, names.coworkers, names),
        instructions: proposal.instructions ?? proposal.name ?? "",
      });
    case "task": {
      const task = text("chat.proposal.task", {
        name: teammateName(proposal, names),
        target: targetName(proposal, names) ?? text("chat.proposal.ownFolder"),
      });
      return `${task} · ${proposal.instructions}`;
    }
  }
}

interface Heading {
  readonly title: string;
  readonly body: string | null;
}

/** What nobody has decided on yet; 0 where something else needs a word, such as a folder that was not chosen. */
export function countNew(rows: readonly Pick<ProposalRow, "status">[]): number {
  const open = rows.filter(({ status }) => status !== "applied");
  return open.every(({ status }) => status === "reserved") ? open.length : 0;
}

export function cardHeading(
  rows: readonly Pick<ProposalRow, "status">[],
  agent: string,
  isApplying: boolean,
  { text, formatNumber }: Pick<I18n, "text" | "formatNumber">,
): Heading {
  const count = rows.length;
  const done = rows.filter(({ status }) => status === "applied").length;
  if (isApplying)
    return { title: text("chat.proposal.applying", { count }), body: text("chat.proposal.working") };
  if (done === count) return { title: text("chat.proposal.applied", { count }), body: null };
  // The coworker may have gone on proposing after the person's first yes.
  const fresh = countNew(rows);
  if (fresh > 0)
    return {
      title: text("chat.proposal.title", { agent, count: fresh }),
      body: text("chat.proposal.intro"),
    };
  return {
    title: text("chat.proposal.partial", { done: formatNumber(done), count }),
    body: text("chat.proposal.partialBody"),
  };
}
