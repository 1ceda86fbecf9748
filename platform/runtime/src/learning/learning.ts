import { readdirSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@mivo/node/replace-file";
import {
  chatSource,
  LEARNED_FILE,
  type LearnedChange,
  parseLearnedChanges,
  reviewPrompt,
  scheduledSource,
  settledChanges,
} from "@mivo/shared/coworkers/learned";
import type { Chat, HistoryEvent } from "@mivo/shared/records/chat";
import { chatDraftKey } from "@mivo/shared/records/draft";
import { appScopeOfRecord } from "@mivo/shared/records/owner-scope";
import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { isAtWork, waitsForPerson } from "@mivo/shared/runtime/session-work";
import type { Notice, RuntimeContext } from "../context";
import { skillTitle } from "../coworkers/skill-folders";
import { reconcileTasks } from "../coworkers/trained-tasks";
import { isRealFolder, makeCoworkerFolder, readOwnText, writeForCoworker } from "../folders/own-folders";
import { obstacleFor } from "../limits/limits-fence";
import { errorText } from "../runtime/log";
import { untilTurnEnds } from "../sessions/ask-once";
import { learningBriefing } from "./briefing";
import { whenToLearn } from "./due";
import { canTeach, toldWork } from "./told-work";

/**
 * Has coworkers learn from their work when it is over: a session of its own looks back at it and brings the coworker's
 * files up to date. Each piece of work is looked at once, and one at a time, since it costs the person's quota.
 */
export interface Learning {
  start(): void;
  stop(): void;
  /** Begins with the work that is over by now; rejects never. */
  look(): Promise<void>;
}

const LOOK_MS = 20_000;
const LONGEST_MS = 30 * 60_000;
const EVENTS_AT_ONCE = 500;

interface Work {
  readonly status: SessionStatus;
  readonly chatId: string;
  readonly chat: Chat;
  /** How many turns the chat has had, over all its sessions. */
  readonly turns: number;
}

/** What is noted down with a session that learns. */
interface Review {
  readonly chat_id: string;
  /** Where the chat stood. */
  readonly session_id: string;
  readonly after_seq: number;
  readonly turns: number;
  readonly coworker_id: string;
  readonly source: string;
  /** How many changes the coworker had listed from this work before. */
  readonly known: number;
}

interface Begun {
  /** The coworker's list as it was. */
  readonly before: string | null;
  readonly at: string;
}

/** `quietMs`: for how long nobody must have written in a chat. */
export function createLearning(context: RuntimeContext, quietMs?: number): Learning {
  const { database, directory, records, notices, now, log } = context;
  const recent = database
    .prepare<[], string>(
      "SELECT id FROM sessions WHERE state = 'done' AND turns > 0 ORDER BY id DESC LIMIT 500",
    )
    .pluck();
  const unfinished = database.prepare<[], { helper_id: string; review_json: string }>(
    "SELECT helper_id, review_json FROM app_learning_reviews WHERE learned_count IS NULL",
  );
  const isClaimed = database.prepare("SELECT 1 FROM app_learning_reviews WHERE claim_id = ?");
  const claim = database.prepare(
    "INSERT INTO app_learning_reviews (helper_id, claim_id, review_json) VALUES (?, ?, ?)",
  );
  const count = database.prepare("UPDATE app_learning_reviews SET learned_count = ? WHERE helper_id = ?");

  /** Sessions that may have work to learn from. */
  const candidates = new Set<string>();
  const running = new Map<string, { readonly review: Review; readonly abort: AbortController }>();
  let stopping = new AbortController();
  let stopListening = () => {};
  let timer: NodeJS.Timeout | undefined;
  let looking: Promise<void> | null = null;

  function workIn(session: string): Work | null {
    const { sessions, desktop } = context;
    const status = sessions.status(session);
    const chatId = status?.parent_session_id === null ? sessions.placeOf(session)?.id : undefined;
    const chat = records.read("chats", chatId ?? "")?.value;
    // In those, the coworker was taught already, or changed itself.
    if (!status || chatId === undefined || !chat || chat.training !== null) return null;
    const account = desktop.scheduleAccount;
    const isOwn =
      chat.organization_id === (account?.organization_id ?? null) &&
      chat.user_id === (account?.user_id ?? null);
    if (!isOwn || chat.active_session_id !== session) return null;
    const turns = chat.session_ids.reduce((sum, id) => sum + (sessions.status(id)?.turns ?? 0), 0);
    const isKnown = turns <= chat.learned_through_turn || isClaimed.get(claimOf(chatId, turns)) !== undefined;
    return isKnown ? null : { status, chatId, chat, turns };
  }

  function whenFor({ status, chatId, chat }: Work) {
    const draft = records.read("drafts", chatDraftKey(chatId));
    return whenToLearn(
      {
        state: status.state,
        isWaiting:
          (status.pending?.length ?? 0) > 0 ||
          chat.pending_first_message !== null ||
          chat.pending_continuation !== null,
        // What cannot be read may be anything.
        isWriting: draft !== null && draft.value?.text.trim() !== "",
        isScheduled: chat.trained_task_id !== null,
        isArchived: chat.archived,
        quietMs: now() - (status.last_event_at ?? 0),
      },
      quietMs,
    );
  }

  /** One that waits for the person or has fallen silent holds nobody up. */
  const isBusy = (): boolean =>
    [...running.keys()].some((id) => {
      const status = context.sessions.status(id);
      return status?.state === "running" && !waitsForPerson(status);
    });

  async function lookNow(): Promise<void> {
    for (const session of [...candidates]) {
      if (stopping.signal.aborted || isBusy()) return;
      const work = workIn(session);
      const when = work ? whenFor(work) : "never";
      if (when === "later") continue;
      candidates.delete(session);
      if (work && when === "now") await begin(work);
    }
  }

  async function begin({ status, chatId, chat, turns }: Work): Promise<void> {
    const { harness, model, session_id, group_id } = status;
    const { coworker_id } = chat;
    const coworker = records.read("coworkers", coworker_id)?.value;
    const work = toldWork(eventsBackwards(chat.session_ids), turns - chat.learned_through_turn);
    if (!coworker || !canTeach(work, chat.learned_through_turn > 0)) return;
    const folder = makeCoworkerFolder(directory, coworker_id);
    if ((await obstacleFor(context, chat, EngineIdSchema.parse(harness), folder)) !== null) return;
    const [app] = await context.harnesses.list({ harness });
    if (app?.quota?.unknown?.resets_at != null) {
      // What is left of a quota is the person's.
      candidates.add(session_id);
      return;
    }
    const source = (chat.trained_task_id === null ? chatSource : scheduledSource)(chatId);
    const before = readLearned(folder);
    const at = new Date(now()).toISOString();
    const review: Review = {
      chat_id: chatId,
      session_id,
      turns,
      coworker_id,
      source,
      after_seq: context.sessions.lastSeq(session_id),
      known: changesFrom(before, source).length,
    };
    const started = await context.sessions.spawn(
      {
        cwd: folder,
        harness,
        model,
        group_id,
        mode: "auto",
        isolation: "shared",
        deliver: "push",
        app_scope: appScopeOfRecord(chat),
        writable_dirs: [],
        ask_paths: limitFiles(folder),
        instructions: learningBriefing({
          name: coworker.name,
          source,
          work,
          at,
        }),
        prompt: reviewPrompt(chatId),
      },
      {
        claim(helper) {
          // What was said there must not come back in a session that nobody knows of.
          if (!records.get("chats", chatId)) throw new Error("The chat was removed");
          claim.run(helper, claimOf(chatId, turns), JSON.stringify(review));
        },
      },
    );
    void follow(started.session_id, review, { before, at });
  }

  /** Sees a session that learns to its end. `begun`: null once the Runtime has started anew. */
  async function follow(helper: string, review: Review, begun: Begun | null): Promise<void> {
    const { signal } = stopping;
    const abort = new AbortController();
    running.set(helper, { review, abort });
    try {
      const longest = AbortSignal.any([signal, abort.signal, AbortSignal.timeout(LONGEST_MS)]);
      const end = await untilTurnEnds(context, helper, longest, { declines: false });
      if (signal.aborted) return;
      if (end === "done") settle(helper, review, begun);
      else if (!abort.signal.aborted)
        log("warn", "A coworker could not learn from its work", { session_id: helper, end });
      await context.sessions.cancel(helper, false);
    } catch (error) {
      log("error", "What a coworker learned was not taken in", {
        session_id: helper,
        error: errorText(error),
      });
    } finally {
      running.delete(helper);
    }
  }

  /** Once it changes files, it also has to list what it learned. */
  const hasChangedFiles = (helper: string): boolean =>
    context.sessions
      .eventsBefore(helper, Number.MAX_SAFE_INTEGER, EVENTS_AT_ONCE)
      .some(({ type }) => type === "file_change");

  function take(notice: Notice): void {
    if (notice.type === "session") {
      const { session_id, state } = notice.status;
      if (state === "done") candidates.add(session_id);
      // The person goes on with the work: what there is to learn can wait until that is over.
      if (state === "running")
        for (const [helper, { review, abort }] of running)
          if (review.session_id === session_id && !hasChangedFiles(helper)) abort.abort();
    } else if (notice.type === "record" && notice.collection === "coworkers" && notice.version === 0) {
      for (const { review, abort } of running.values()) if (review.coworker_id === notice.id) abort.abort();
    }
  }

  function settle(helper: string, review: Review, begun: Begun | null): void {
    const { chat_id, coworker_id, source, known, turns, session_id, after_seq } = review;
    const folder = makeCoworkerFolder(directory, coworker_id);
    const written = readLearned(folder);
    const list = begun ? settledChanges(written, begun.before, { source, at: begun.at }) : written;
    if (list !== null && list !== written)
      writeForCoworker(directory, coworker_id, ".", (own) =>
        replaceFileSync(join(own, LEARNED_FILE), list, { mode: 0o600 }),
      );
    const learned = changesFrom(list, source).slice(known);
    reconcileTasks(context, coworker_id);
    // Facts that it keeps stand in no list.
    const events =
      learned.length === 0 && hasChangedFiles(helper)
        ? []
        : eventsFor(learned, { session_id, after_seq }, (skill) => skillTitle(directory, coworker_id, skill));
    const keep = database.transaction(() => {
      count.run(learned.length, helper);
      records.change("chats", chat_id, (chat) => ({
        ...chat,
        learned_through_turn: turns,
        history_events: [...chat.history_events, ...events],
      }));
    });
    keep.immediate();
  }

  function* eventsBackwards(sessionIds: readonly string[]): Generator<SessionEvent> {
    for (const session of sessionIds.toReversed()) {
      let before = Number.MAX_SAFE_INTEGER;
      while (before > 1) {
        const page = context.sessions.eventsBefore(session, before, EVENTS_AT_ONCE);
        yield* page.toReversed();
        before = page[0]?.seq ?? 0;
      }
    }
  }

  function look(): Promise<void> {
    looking ??= lookNow()
      .catch((error: unknown) =>
        log("warn", "A coworker could not begin to learn from its work", { error: errorText(error) }),
      )
      .finally(() => {
        looking = null;
      });
    return looking;
  }

  return {
    look,
    start() {
      stopping = new AbortController();
      for (const { helper_id, review_json } of unfinished.all())
        if (isAtWork(context.sessions.status(helper_id)?.state))
          void follow(helper_id, JSON.parse(review_json), null);
      for (const id of recent.all()) candidates.add(id);
      stopListening = notices.subscribe(take);
      timer = setInterval(() => void look(), LOOK_MS);
      timer.unref();
    },
    stop() {
      stopping.abort();
      stopListening();
      clearInterval(timer);
    },
  };
}

const claimOf = (chatId: string, turns: number): string => `${chatId}/${turns}`;

/** What the chat shows of it: each improved task, and how much else there was. */
function eventsFor(
  learned: readonly LearnedChange[],
  position: Pick<HistoryEvent, "session_id" | "after_seq">,
  titleOf: (skill: string) => string,
): readonly HistoryEvent[] {
  const isTask = ({ kind, task }: LearnedChange) => kind === "task" && task !== null;
  const tasks = [...new Set(learned.filter(isTask).map(({ task }) => task ?? ""))];
  const others = learned.filter((change) => !isTask(change)).length;
  return [
    ...tasks.map((task) => ({ ...position, kind: "improved_task" as const, task: titleOf(task) })),
    ...(others > 0 || tasks.length === 0 ? [{ ...position, kind: "learned" as const, count: others }] : []),
  ];
}

const changesFrom = (text: string | null, source: string): readonly LearnedChange[] =>
  parseLearnedChanges(text).filter((change) => change.source === source);

const readLearned = (folder: string) => readOwnText(folder, LEARNED_FILE);

/** They change only with the person's yes. */
function limitFiles(folder: string): string[] {
  const standards = join(folder, "adrs");
  const names = isRealFolder(standards) ? readdirSync(standards) : [];
  return [
    join(folder, "limits.md"),
    ...names.filter((name) => name.startsWith("hard-limit-")).map((name) => join(standards, name)),
  ];
}
