/*
 * Takes a card of proposals from approval to finished records and chats. `approve` reserves an
 * entry for each open proposal in the chat, asks for a missing project folder, and then lets
 * `begin` store a run and work on it in the background; `wait` reports how that run stands. The
 * work reads its state from the entries, moves them on from "reserved", and at the end tells the
 * coworker. Because runs and entries are both stored, `start` can resume what `stop` or a crash
 * cut short, and repeating a step finds what is done already.
 */
import type { Chat } from "@mivo/shared/records/chat";
import { onboardingHandoverId } from "@mivo/shared/records/onboarding-handover-id";
import type { OnboardingProposal } from "@mivo/shared/records/onboarding-proposals";
import {
  type AppProposalsReply,
  type ApproveRequest,
  type DismissRequest,
  type ProposalGroupKey,
  proposalTools,
} from "@mivo/shared/runtime/protocol/tools/proposals";
import { untilAborted } from "@mivo/shared/values/until-aborted";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { Refusal, refuse } from "../refusal";
import {
  cardKey,
  changeChat,
  changeEntries,
  type Entry,
  findGroup,
  type Group,
  projectWithoutFolder,
  readChat,
  reopenCard,
  withItsTasks,
  withStatus,
} from "./card";
import { assignTasks, handOver, type Task } from "./hand-over";
import { outcomeText } from "./outcome-text";
import { type RecordProposal, setUpRecord } from "./set-up";

/** What was approved last on each card, so that a later daemon finishes what this one leaves undone. */
const RUNS = "_proposal_runs";
/** `wait` answers after that time in any case, well before callers give up. */
const WAIT_MS = 25_000;

/**
 * A failure in the shape that `wait` replies with, so a stored run can be handed out without
 * translation.
 */
type Failure = NonNullable<AppProposalsReply["failure"]>;
const { approve, wait } = proposalTools.app_proposals;
/**
 * Folders are left out because `approve` has put them into the chat's entries by the time a run
 * begins.
 */
const RunSchema = z.object({
  ...approve.input().omit({ folders: true }).shape,
  ...wait.output().pick({ failure: true }).shape,
  state: z.enum(["running", "done", "failed"]),
});
type Run = z.infer<typeof RunSchema>;

/** Projects and teammates come first, because tasks may be for them. */
const ORDER: readonly OnboardingProposal["kind"][] = ["project", "teammate", "teammate_change"];

/** Sets up what coworkers propose and the person approves. Each thing comes to be once, whatever happens meanwhile. */
export interface Proposals {
  /** Goes on with what an earlier daemon had begun. */
  start(): void;
  stop(): void;
  approve(request: ApproveRequest): Promise<AppProposalsReply>;
  wait(key: ProposalGroupKey, signal: AbortSignal): Promise<AppProposalsReply>;
  back(key: ProposalGroupKey): AppProposalsReply;
  remove(key: ProposalGroupKey, proposal_id: string): AppProposalsReply;
  dismiss(request: DismissRequest): AppProposalsReply;
}

export function createProposals(context: RuntimeContext): Proposals {
  const { records, sessions, workFolders, log } = context;
  // Aborted once, by `stop`; it ends waits as well as work.
  const stopped = new AbortController();
  // Holds the work of this daemon alone, by the same name that its run has in the records. After a
  // restart it is empty until `start` fills it.
  const running = new Map<string, Promise<void>>();
  const nameOf = (key: ProposalGroupKey) => `${key.chat_id} ${cardKey(key)}`;
  const readRun = (key: ProposalGroupKey) => records.own(RUNS, nameOf(key), RunSchema)?.value ?? null;
  const keep = (run: Run) => void records.put(RUNS, nameOf(run), run);

  function begin(run: Run): void {
    // Stored before the work starts, so a daemon that ends at any later point leaves a run marked
    // as running.
    keep(run);
    const work = setUp(run, stopped.signal)
      .then((failure) => keep({ ...run, state: failure ? "failed" : "done", ...(failure && { failure }) }))
      .catch((error: unknown) => {
        // A later daemon goes on with it.
        if (stopped.signal.aborted) return;
        log("error", "What was approved could not be set up", { chat_id: run.chat_id, error: String(error) });
        keep({ ...run, state: "failed", failure: failureOf(error) });
      })
      .finally(() => running.delete(nameOf(run)));
    // The handlers above run in later microtasks, so the entry is set before `finally` can delete
    // it, however quickly the work ends.
    running.set(nameOf(run), work);
  }

  /** Does all that can be done; gives the first reason why something could not. */
  async function setUp(run: Run, signal: AbortSignal): Promise<Failure | null> {
    const { chat_id, proposal_ids, locale } = run;
    const group = findGroup(readChat(records, chat_id), run);
    // Reads the chat anew for each proposal, since earlier steps change the entries. What a former
    // run applied is no longer "reserved" and is passed over.
    const isReserved = ({ proposal_id }: OnboardingProposal) =>
      proposal_ids.includes(proposal_id) &&
      readChat(records, chat_id).onboarding_apply?.[proposal_id]?.status === "reserved";
    let failure: Failure | null = null;
    // Keeps one failure from stopping the rest: the proposals concerned are marked as failed and
    // the loop goes on.
    async function attempt(proposals: readonly OnboardingProposal[], work: () => void | Promise<void>) {
      try {
        await work();
        // Checked after each piece of work, so a stopping daemon does not take on the next one.
        signal.throwIfAborted();
      } catch (error) {
        // Being stopped is no failure of the proposal. Throwing again leaves its entry unmarked
        // for the next daemon.
        signal.throwIfAborted();
        const kinds = proposals.map(({ kind }) => kind).join();
        log("warn", "A proposal could not be set up", { chat_id, kinds, error: String(error) });
        // Later failures are logged, but the person gets the first one.
        failure ??= failureOf(error);
        const fail = (entry: Entry | undefined) => withStatus(entry ?? { id: chat_id }, "failed");
        changeEntries(
          records,
          chat_id,
          Object.fromEntries(proposals.map(({ proposal_id }) => [proposal_id, fail])),
        );
      }
    }

    // The filter runs anew as each kind's turn comes, so teammates are chosen after the projects
    // were handled.
    for (const kind of ORDER)
      for (const proposal of group.proposals.filter((each) => each.kind === kind && isReserved(each)))
        await attempt([proposal], () => setUpRecord(context, chat_id, proposal as RecordProposal));
    // Tasks are picked after the loop above, when the projects and teammates they may need have
    // their final status for this run.
    const tasks = group.proposals.filter((each): each is Task => each.kind === "task" && isReserved(each));
    const assignments = tasks.length === 0 ? [] : await assignTasks(context, chat_id, group, tasks);
    // One after the other: the first one leads the thread that the others join.
    for (const assignment of assignments)
      await attempt(assignment.tasks, () => handOver(context, chat_id, group, assignment, locale, signal));
    await tell(run, group);
    return failure;
  }

  /** Lets the coworker know what has come of its proposals. A message has its key for life, so it arrives once. */
  async function tell({ chat_id, locale }: Run, group: Group): Promise<void> {
    const chat = readChat(records, chat_id);
    const entries = chat.onboarding_apply ?? {};
    const isApplied = ({ proposal_id }: OnboardingProposal) => entries[proposal_id]?.status === "applied";
    // An applied entry that has an outcome was put into an earlier message, so a second approval
    // of the same card reports just what was added.
    const news = group.proposals.filter((each) => isApplied(each) && !entries[each.proposal_id]?.outcome);
    if (news.length > 0) {
      // Takes in whatever is not applied, removed proposals too. With Flora applied, Garden
      // cancelled, Basil removed and the task skipped, the message lists Flora first and the other
      // three as not set up.
      const open = group.proposals.filter((each) => !isApplied(each));
      const nameAll = (proposals: readonly OnboardingProposal[]) => proposals.map(nameOfProposal);
      // The key comes from the chat, the card and the news, so a later message with other news
      // gets another key.
      const outcome = {
        key: await onboardingHandoverId(chat_id, cardKey(group), ...news.map((each) => each.proposal_id)),
        text: outcomeText(locale, nameAll(news), nameAll(open)),
        accepted: false,
      };
      const add = (entry: Entry | undefined) => ({ ...(entry as Entry), outcome });
      // The text is stored as not yet accepted before it is sent. If the daemon ends in between,
      // the next run finds and sends this very text.
      changeEntries(records, chat_id, Object.fromEntries(news.map((each) => [each.proposal_id, add])));
    }
    const ids = new Set(group.proposals.map(({ proposal_id }) => proposal_id));
    // Read again because the entries were just changed. This also finds messages that a former run
    // stored but did not see accepted; entries of other cards are left to their own runs.
    const untold = Object.entries(readChat(records, chat_id).onboarding_apply ?? {}).filter(
      ([id, { outcome }]) => ids.has(id) && outcome?.accepted === false,
    );
    // All entries of one message carry the same outcome, so going through the distinct keys sends
    // it once for three applied proposals, not three times.
    for (const key of new Set(untold.map(([, { outcome }]) => outcome?.key))) {
      const told = untold.filter(([, { outcome }]) => outcome?.key === key);
      const message = told[0]?.[1].outcome;
      if (!message) continue;
      // Read for each message, since the chat's active session can change while the one before is
      // being sent.
      const { active_session_id: session_id } = readChat(records, chat_id);
      const { text } = message;
      await sessions.send({
        session_id,
        message: text,
        key: message.key,
        steer: false,
        author: "app",
        history_content: { origin: "person", text },
      });
      const accept = (entry: Entry | undefined): Entry => ({
        ...(entry as Entry),
        outcome: { ...message, accepted: true, session_id },
      });
      // Marked after the send has succeeded. An end between the two sends the message again under
      // the same key.
      changeEntries(records, chat_id, Object.fromEntries(told.map(([id]) => [id, accept])));
    }
  }

  // A change without a new name goes by the teammate's present name, and by the id if the record
  // is gone.
  function nameOfProposal(proposal: OnboardingProposal): string {
    if (proposal.kind !== "teammate_change") return proposal.name;
    const { name, coworker_id } = proposal;
    const coworker = records.read("coworkers", coworker_id)?.value;
    return name ?? coworker?.name ?? coworker_id;
  }

  const isUsable = (folder: string) => workFolders.allows(folder);
  // Guards `remove` and `dismiss`: while a run works on the entries of a card, they must not be
  // changed from outside.
  function requireRest(key: ProposalGroupKey): void {
    if (running.has(nameOf(key)))
      refuse("invalid_state", "What was approved is being set up", { chat_id: key.chat_id });
  }

  return {
    start() {
      // Unfinished runs are taken up again and finished ones dropped, so `wait` answers "idle" for
      // an old card after a restart.
      for (const { id, value: run } of records.allOwn(RUNS, RunSchema)) {
        if (run.state === "running") begin(run);
        else records.remove(RUNS, id);
      }
    },
    stop: () => stopped.abort(),

    async approve(request) {
      const { chat_id, proposal_ids, locale, folders } = request;
      // Ids that are not on this card drop out here without an error.
      const seen = findGroup(readChat(records, chat_id), request).proposals.filter(({ proposal_id }) =>
        proposal_ids.includes(proposal_id),
      );
      // The one await in this method, placed before the checks. From here to `begin` nothing else
      // can run, so of two approvals at once the second finds the first one's work and answers
      // "accepted".
      const ids = await reservedIds(chat_id, seen);
      if (running.has(nameOf(request))) return { state: "accepted" };
      const chat = readChat(records, chat_id);
      const known = chat.onboarding_apply ?? {};
      if (chat.onboarding_dismissed?.includes(cardKey(request))) return { state: "idle" };
      // A proposal without an entry counts as open, and so do failed, cancelled and skipped ones.
      const isOpen = ({ proposal_id }: OnboardingProposal) =>
        !["applied", "removed"].includes(known[proposal_id]?.status ?? "reserved");
      const open = seen.filter(isOpen);
      const chosen = folders ?? {};
      // All folders are checked before any entry changes, so a refused folder leaves the chat as
      // it was. Null passes, as it means going on without the project.
      for (const folder of Object.values(chosen))
        if (folder !== null && !isUsable(folder))
          refuse("forbidden", "The person has not chosen this folder", { folder });
      const reserve = ({ proposal_id, kind }: OnboardingProposal) => {
        const folder = kind === "project" ? chosen[proposal_id] : undefined;
        // The default holds for a first approval only. Later ones keep the entry and with it the
        // reserved id, so a retry aims at the same record.
        return (entry: Entry = { id: ids.get(proposal_id) ?? proposal_id, status: "reserved" }): Entry => {
          if (folder === null) return withStatus(entry, "cancelled");
          // The folder is kept in the entry, where setting up the project finds it, even in a
          // later daemon.
          if (folder !== undefined) return { ...withStatus(entry, "reserved"), folder };
          // Only a new approval tries again what did not work.
          return folders ? entry : withStatus(entry, "reserved");
        };
      };
      const changes = Object.fromEntries(open.map((each) => [each.proposal_id, reserve(each)]));
      // Written before the question for a folder, so the approval of the other proposals is kept
      // while the person chooses.
      if (open.length > 0) changeEntries(records, chat_id, changes);
      const entries = readChat(records, chat_id).onboarding_apply ?? {};
      const next = projectWithoutFolder(open, entries, isUsable);
      // One project is asked for at a time; the caller approves again with its folder, and the
      // next reply may name another.
      if (next) return { state: "needs_folder", pending: next.proposal_id };
      const { session_id, turn } = request;
      begin({ chat_id, session_id, turn, proposal_ids, locale, state: "running" });
      return { state: "accepted" };
    },

    async wait(key, signal) {
      const work = running.get(nameOf(key));
      if (work) {
        // Ends at whichever comes first: the caller giving up, the daemon stopping, or the time
        // running out. None of these ends the work itself.
        const ends = AbortSignal.any([signal, stopped.signal, AbortSignal.timeout(WAIT_MS)]);
        await untilAborted(work, ends);
      }
      const run = readRun(key);
      if (!run) return { state: "idle" };
      // The work was still going when the wait ended, so the caller should ask again.
      if (run.state === "running") return { state: "accepted" };
      return { state: run.state, ...(run.failure && { failure: run.failure }) };
    },

    // Changes nothing, since no run has begun while a folder is being asked for. If one has, the
    // person can no longer go back.
    back: (key) => ({ state: running.has(nameOf(key)) ? "accepted" : "paused" }),

    remove(key, proposal_id) {
      requireRest(key);
      const chat = readChat(records, key.chat_id);
      if (!findGroup(chat, key).proposals.some((proposal) => proposal.proposal_id === proposal_id))
        refuse("invalid_params", "The card has no such proposal", { proposal_id });
      if (chat.onboarding_apply?.[proposal_id]?.status === "applied")
        refuse("invalid_state", "The proposal is set up already", { proposal_id });
      // A proposal that was not approved yet has no entry; it gets one with the proposal's own id
      // to carry the status.
      const remove = (id: string) => (entry: Entry | undefined) => withStatus(entry ?? { id }, "removed");
      // Tasks that cannot be without the proposal go with it, in one change of the chat.
      const removed = withItsTasks(chat, proposal_id).map((id) => [id, remove(id)]);
      changeEntries(records, key.chat_id, Object.fromEntries(removed));
      return { state: "idle" };
    },

    dismiss({ proposal_ids: seen, ...key }) {
      requireRest(key);
      const { proposals } = findGroup(readChat(records, key.chat_id), key);
      // Without a list of ids nothing counts as unseen, and the whole card is dismissed. With
      // Flora listed and Basil added since, Basil is unseen and the card stays open for it.
      const isUnseen = ({ proposal_id }: OnboardingProposal) => seen?.includes(proposal_id) === false;
      if (proposals.some(isUnseen))
        reopenCard(
          records,
          key,
          proposals.filter((each) => !isUnseen(each)),
        );
      else
        changeChat(records, key.chat_id, (chat: Chat) => ({
          ...chat,
          onboarding_dismissed: [...new Set([...(chat.onboarding_dismissed ?? []), cardKey(key)])],
        }));
      return { state: "idle" };
    },
  };
}

/** The ids of the records that the proposals will make or change. */
async function reservedIds(chatId: string, proposals: readonly OnboardingProposal[]) {
  const ids = proposals.map(async (proposal): Promise<[string, string]> => {
    const { proposal_id } = proposal;
    const isChange = proposal.kind === "teammate_change";
    return [proposal_id, isChange ? proposal.coworker_id : await onboardingHandoverId(chatId, proposal_id)];
  });
  return new Map(await Promise.all(ids));
}

/**
 * Errors that are no refusals become a bare "internal_error", so their text stays in the log. Of a
 * refusal's details, just `harness` and `reason` pass, and those only as strings: a version
 * conflict that names a coworker gives its code alone.
 */
function failureOf(error: unknown): Failure {
  if (!(error instanceof Refusal)) return { code: "internal_error" };
  const { harness, reason } = (error.details ?? {}) as Readonly<Record<string, unknown>>;
  return {
    code: error.code,
    ...(typeof harness === "string" && { harness }),
    ...(typeof reason === "string" && { reason }),
  };
}
