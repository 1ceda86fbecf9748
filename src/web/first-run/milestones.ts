/*
 * Counts the steps a new person reaches and what becomes of proposal cards, and sends each as
 * telemetry. The calculation is kept apart from storing: from a record, the chats and their events
 * it returns the new progress and the moments to send. Changes to the stores and new session
 * events trigger a run, which writes the progress first and sends the moments after. The stored
 * lists of milestones and card keys are what keeps a later run from counting them again.
 */
import type { Chat } from "@mivo/shared/records/chat";
import { DEFAULT_FIRST_RUN, type FirstRun, type OnboardingMilestone } from "@mivo/shared/records/first-run";
import type { OnboardingProposals } from "@mivo/shared/records/onboarding-proposals";
import { LOCAL_RECORD_ID } from "@mivo/shared/records/owner-scope";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { authorOf } from "@mivo/shared/runtime/protocol/message-author";
import { joinStops } from "@mivo/shared/stores/join-stops";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { createCoalescedRun } from "@mivo/shared/values/serial-queue";
import { useEffect } from "react";
import { turnKey } from "../coworkers/open-proposals";
import { accountStore } from "../stores/account";
import { subscribeLoadedTables, tablesLoaded } from "../stores/loaded";
import { currentOwner } from "../stores/owner-key";
import { changeRecord } from "../stores/record-write";
import { chatsStore, findChat, firstRunStore, getChats, getFirstRun } from "../stores/records";
import { getSessionEvents, onNewSessionEvents } from "../stores/session-events";
import { sendTelemetry } from "../telemetry/send";
import type { Moment } from "../telemetry/usage";

// How far new people get, and what becomes of what coworkers propose to them: each counted once a person.

interface OnboardingState {
  readonly firstRun: FirstRun;
  readonly chats: readonly { readonly id: string; readonly value: Chat }[];
  /**
   * A function and not a list, so a session's events are only gone through when a milestone still
   * open needs them.
   */
  readonly events: (sessionId: string) => Iterable<SessionEvent>;
  /** Counts for whoever has no time stored yet. */
  readonly signedInAt: number;
  readonly now: number;
}

interface OnboardingProgress {
  readonly progress: FirstRun;
  readonly events: readonly Moment[];
}

/**
 * Writes and sends nothing itself, so it can be run once to see whether anything is new and again
 * on the stored record.
 */
export function computeOnboardingProgress(state: OnboardingState): OnboardingProgress {
  const { firstRun, chats, signedInAt, now } = state;
  const usage = firstRun.onboarding_usage ?? { signed_in_at: signedInAt, milestones: [], settled_cards: [] };
  // Whole seconds, rounded down: signed in at 1000 and now 3500 gives 2. A clock that was set back
  // gives 0, not a negative number.
  const seconds_since_signed_in = Math.max(0, Math.floor((now - usage.signed_in_at) / 1000));
  const milestones = new Set(usage.milestones);
  const settled = new Set(usage.settled_cards);
  const events: Moment[] = [];

  /** Asks whether it is reached only as long as it was not. */
  function reach(milestone: OnboardingMilestone, isReached: () => boolean, turnsBefore = () => 0): void {
    // The set is asked first, because `isReached` may have to go through all events of the chat.
    if (milestones.has(milestone) || !isReached()) return;
    milestones.add(milestone);
    const name = "onboarding_milestone";
    // Only these two carry the number of turns before them, so only for these are the turns
    // counted.
    const isProposal = milestone === "first_proposal_shown" || milestone === "first_proposal_approved";
    events.push(
      isProposal
        ? { name, milestone, seconds_since_signed_in, turns_before: turnsBefore() }
        : { name, milestone, seconds_since_signed_in },
    );
  }

  // Before the first run is done there is no coworker to go by, so neither `ai_apps_done` nor a
  // milestone of the first chat can be reached.
  const coworkerId = firstRun.step === "done" ? firstRun.first_coworker_id : undefined;
  const chat =
    coworkerId === undefined ? undefined : chats.find(({ value }) => isFirstChat(value, coworkerId));
  reach("ai_apps_done", () => coworkerId !== undefined);
  if (chat) reachInFirstChat(chat.value, state, reach);

  for (const { id, value } of chats) {
    for (const card of value.onboarding_proposals ?? []) {
      // The turn key is put behind the chat's id, so cards of different chats stay apart.
      const key = `${id}:${turnKey(card)}`;
      const event = settled.has(key) ? null : settledCard(value, card);
      if (!event) continue;
      settled.add(key);
      events.push(event);
    }
  }
  // Sets keep the order of insertion, so with nothing new the arrays come out as they went in, and
  // `countProgress` can compare them with the stored ones.
  const onboarding_usage = { ...usage, milestones: [...milestones], settled_cards: [...settled] };
  return { progress: { ...firstRun, onboarding_usage }, events };
}

/**
 * The coworker alone is not enough: the chat must also have a first message marked as the app's
 * own and belong to no trained task.
 */
const isFirstChat = (chat: Chat, coworkerId: string): boolean =>
  chat.coworker_id === coworkerId && chat.first_message_app_owned === true && chat.trained_task_id === null;

type Reach = (milestone: OnboardingMilestone, isReached: () => boolean, turnsBefore?: () => number) => void;

/**
 * Goes through all sessions of the chat. The other chats are needed as well, since a handover
 * shows in a chat of its own.
 */
function reachInFirstChat(chat: Chat, { chats, events }: OnboardingState, reach: Reach): void {
  function has(test: (event: SessionEvent) => boolean): boolean {
    return chat.session_ids.some((id) => {
      for (const event of events(id)) if (test(event)) return true;
      return false;
    });
  }
  function personsTurns(): number {
    let count = 0;
    for (const id of chat.session_ids) for (const event of events(id)) if (isPersons(event)) count += 1;
    return count;
  }
  const proposals = (chat.onboarding_proposals ?? []).flatMap((card) => card.proposals);
  // Keeps the id stored when the proposal was applied, not the proposal's id: tasks are looked up
  // by it below.
  const applied = proposals.flatMap(({ kind, proposal_id }) => {
    const entry = chat.onboarding_apply?.[proposal_id];
    return entry?.status === "applied" ? [{ kind, id: entry.id }] : [];
  });
  const tasks = new Set(applied.filter(({ kind }) => kind === "task").map(({ id }) => id));

  // That the chat exists is enough.
  reach("mivo_chat_opened", () => true);
  reach("mivo_first_reply", () => has(({ type }) => type === "text"));
  reach("first_message_sent", () => personsTurns() > 0);
  reach("first_proposal_shown", () => proposals.length > 0, personsTurns);
  reach("first_proposal_approved", () => applied.length > 0, personsTurns);
  // For example, a task applied with id `t1` counts as handed over once some chat has `t1` as its
  // trained task.
  reach(
    "first_handover_started",
    () =>
      tasks.size > 0 &&
      chats.some(({ value }) => value.trained_task_id !== null && tasks.has(value.trained_task_id)),
  );
}

/**
 * A user message can have another author than the person, so the type alone would count too many
 * turns.
 */
const isPersons = (event: SessionEvent): boolean =>
  event.type === "user_message" && authorOf(event.payload) === "person";

/** What became of the card, or null as long as that is open. */
function settledCard(chat: Chat, card: OnboardingProposals[number]): Moment | null {
  // A proposal without an entry has not been decided on, which is the same as reserved.
  const statuses = card.proposals.map(({ kind, proposal_id }) => ({
    kind,
    status: chat.onboarding_apply?.[proposal_id]?.status ?? "reserved",
  }));
  const isDismissed = chat.onboarding_dismissed?.includes(turnKey(card)) ?? false;
  const isOpen = !isDismissed && statuses.some(({ status }) => status === "reserved");
  // A card without proposals never settles, as there is nothing to decide.
  if (statuses.length === 0 || isOpen) return null;
  // The numbers need not add up: a failed proposal is in `proposed` but in neither `approved` nor
  // `removed`.
  const countOf = (wanted: (typeof statuses)[number]["kind"]) => {
    const own = statuses.filter(({ kind }) => kind === wanted);
    return {
      proposed: own.length,
      approved: own.filter(({ status }) => status === "applied").length,
      removed: own.filter(({ status }) => status === "removed").length,
    };
  };
  // Removed proposals drop out before judging. Applied and removed leaves one applied, so
  // `approved`; applied and failed keeps both, so `partly_failed`; with both removed nothing is
  // kept, so `dismissed`.
  const kept = statuses.filter(({ status }) => status !== "removed");
  const hasFailed = kept.some(({ status }) => status !== "applied" && status !== "reserved");
  const outcome = isDismissed || kept.length === 0 ? "dismissed" : hasFailed ? "partly_failed" : "approved";
  return {
    name: "proposal_settled",
    outcome,
    project: countOf("project"),
    teammate: countOf("teammate"),
    teammate_change: countOf("teammate_change"),
    task: countOf("task"),
  };
}

/** Stores what is new before it is sent, so that nothing is ever counted twice. */
async function countProgress(signedInAt: number): Promise<void> {
  // Before the tables are loaded, a missing record would look like a person who has not begun.
  if (!tablesLoaded(["first_run", "chats"]) || accountStore.getSnapshot().phase !== "signedIn") return;
  // Taken before the write and asked after it, so nothing is sent if the account changed in
  // between.
  const isSamePerson = currentOwner("account");
  const firstRun = getFirstRun() ?? DEFAULT_FIRST_RUN;
  const state = { signedInAt, now: Date.now(), chats: getChats(), events: getSessionEvents };
  const { onboarding_usage } = computeOnboardingProgress({ ...state, firstRun }).progress;
  // A trial run on the record in memory: without anything new, there is no write.
  if (structurallyEqual(onboarding_usage, firstRun.onboarding_usage)) return;
  let counted: readonly Moment[] = [];
  // Computes again from the record handed over for the change, and takes the moments from that
  // run. Those of the trial run could include what is already stored by now.
  const count = (stored: FirstRun) => {
    const { progress, events } = computeOnboardingProgress({ ...state, firstRun: stored });
    counted = events;
    return progress;
  };
  // What another window has counted meanwhile is none of this one's.
  if (!(await changeRecord("first_run", LOCAL_RECORD_ID, count, { quiet: true })) || !isSamePerson()) return;
  for (const event of counted) await sendTelemetry({ type: "moment", ...event });
}

/** Of all that coworkers do, only the beginning of the first chat is of interest. */
function mayTellMore(sessionId: string, events: readonly SessionEvent[]): boolean {
  // Spares a full run while events stream in. Only a text or a user message in the first chat
  // matters, and only while its milestone is open; proposals are noticed through the chats store.
  const { first_coworker_id, onboarding_usage } = getFirstRun() ?? DEFAULT_FIRST_RUN;
  const chat = findChat(sessionId)?.value;
  if (!chat || first_coworker_id === undefined || !isFirstChat(chat, first_coworker_id)) return false;
  const isOpen = (milestone: OnboardingMilestone) => !onboarding_usage?.milestones.includes(milestone);
  return events.some(
    ({ type }) =>
      (type === "text" && isOpen("mivo_first_reply")) ||
      (type === "user_message" && isOpen("first_message_sent")),
  );
}

/** Keeps counting until the returned function is called. */
export function followOnboardingMilestones(): () => void {
  // The time the following began, used only when no sign-in time is stored.
  const signedInAt = Date.now();
  const look = createCoalescedRun(
    () => countProgress(signedInAt),
    (error) => reportHandledError(error, { site: "first-run.milestones" }),
  );
  const stops = [
    ...[firstRunStore, chatsStore].map(({ subscribe }) => subscribe(look)),
    subscribeLoadedTables(look),
    onNewSessionEvents((added) => {
      // Only this source is filtered; changes of the stores and loaded tables start a run
      // directly.
      if ([...added].some(([sessionId, events]) => mayTellMore(sessionId, events))) void look();
    }),
  ];
  // Looks once right away, since what is already stored may hold something not yet counted.
  void look();
  return joinStops(stops);
}

/**
 * The empty list makes it start on mount, and the function it returns ends it on unmount.
 */
export const useOnboardingMilestones = (): void => useEffect(followOnboardingMilestones, []);
