import { chatDraftKey, sentDraftKey } from "@mivo/shared/records/draft";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { withoutReplyLanguage } from "@mivo/shared/runtime/protocol/message-markers";
import type { ModelOptions } from "@mivo/shared/runtime/protocol/model-options";
import { recordTools } from "@mivo/shared/runtime/protocol/tools/records";
import { MESSAGE_TOO_LONG_REFUSAL, sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { createExternalStore, type ExternalStore } from "@mivo/shared/stores/external-store";
import { waitUntil } from "@mivo/shared/values/wait-until";
import { useEffect, useMemo, useState } from "react";
import { moveUploads } from "../chat/attachments/attach";
import { mentionsOf, namedIn } from "../chat/composer/mentions";
import { nextRuntime } from "../chat/delivery/attempt";
import { getCoworkerReady, type WrittenChat } from "../chat/delivery/awake";
import { setChatOpenIntent } from "../chat/delivery/open-intent";
import { resumeStart } from "../chat/delivery/resume";
import { sendMessage } from "../chat/delivery/send";
import { createPersonalChatStarter } from "../chat/delivery/start/personal";
import type { ChatStartPlanner, Row, StartRequest } from "../chat/delivery/start/planner";
import { createStartAbandoner } from "../chat/delivery/thread/abandon";
import { type DraftActions, useDraftActions } from "../chat/open/draft-actions";
import type { StartFailure } from "../coworkers/start-result";
import type { EngineChoice } from "../engines/engine-menu";
import { useStableCallback } from "../hooks/stable-callback";
import { useStore } from "../hooks/use-store";
import { createProjectChatStarter } from "../projects/chat-start";
import { continueInStartedChat, currentRoute, openStartedChat, type TaskRun } from "../router/router";
import { currentRuntime, onRuntimeChange } from "../stores/current-runtime";
import { isEmptyDraft, partsOfDraft, referencesOf, uploadsOfDraft } from "../stores/draft";
import {
  appendToDraft,
  clearArrived,
  draftsLoaded,
  newChatDraftKey,
  onDraftEdit,
  personalDraftKey,
  sendKeyFor,
  sendOff,
  subscribeDrafts,
} from "../stores/drafts";
import { useKeyedStore } from "../stores/keyed-store";
import { onAppDataReset } from "../stores/lifecycle";
import { createMessage, keyOfNewMessage } from "../stores/message";
import { onRecordsToolsChange, recordsCaller } from "../stores/record-session";
import { rereadRecord } from "../stores/record-tables";
import { findChat, fitsRecordSize, subscribeChats } from "../stores/records";
import { type Start, startsUnderway } from "../stores/underway";

// A person's first message to a coworker becomes one chat, whatever happens on the way: the draft keeps the key that
// names the message, and the Runtime starts no second session under it. Another message starts another chat.

/** The keys of messages that the person took back on their way: they stand in their drafts, whatever chat they began. */
const takenBack = new Set<string>();
onAppDataReset(() => takenBack.clear());

/** The same, as the chat itself tells a page that knows nothing of it. */
async function wasTakenBack(client: RuntimeCaller, chatId: string): Promise<boolean> {
  const status = await client.call(sessionTools.status, { session_id: chatId });
  return status.ok && status.data.unanswered?.at(-1)?.ending === "stopped";
}

/** How long a draft waits to be stored by whoever takes the place of a Runtime that is gone. */
const RECONNECT_MS = 15_000;

/** Stores the message's key with its draft, also over an outage that has just begun; null where that fails. */
async function reserveKey(
  reserve: () => Promise<string | null>,
  signal: AbortSignal,
): Promise<string | null> {
  const store = recordsCaller();
  const key = await reserve();
  if (key !== null || !store) return key;
  const answer = await store.call(recordTools.records_list, { collection: "drafts", limit: 1 });
  if (answer.ok || answer.error.code !== "runtime_unreachable") return null;
  const isBack = await waitUntil({
    decide: () => (recordsCaller() ?? store) !== store || undefined,
    sources: [onRecordsToolsChange],
    otherwise: false,
    signal,
    ms: RECONNECT_MS,
  });
  return isBack ? reserveKey(reserve, signal) : null;
}

type NewChatStartState =
  | { readonly phase: "writing"; readonly failure: StartFailure | null }
  /** The message goes out as soon as there is a Runtime. */
  | { readonly phase: "held" }
  | { readonly phase: "starting"; readonly start: Start };

type NewChatStartEvent =
  | { readonly type: "held" }
  /** Nothing is left that could go out. */
  | { readonly type: "emptied" }
  | { readonly type: "began"; readonly start: Start }
  | { readonly type: "ended"; readonly start: Start; readonly failure: StartFailure | null }
  /** What went wrong counts no more. */
  | { readonly type: "mended" };

const WRITING: NewChatStartState = { phase: "writing", failure: null };

/** What comes late of a start that was stopped changes nothing. */
function newChatStartStep(state: NewChatStartState, event: NewChatStartEvent): NewChatStartState {
  switch (event.type) {
    case "held":
      return { phase: "held" };
    case "emptied":
      return state.phase === "held" ? WRITING : state;
    case "began":
      return { phase: "starting", start: event.start };
    case "ended":
      return state.phase === "starting" && state.start === event.start
        ? { phase: "writing", failure: event.failure }
        : state;
    case "mended":
      return state.phase === "writing" ? WRITING : state;
  }
}

/** What starts a chat in place of the draft, which then stays as it is. */
interface Errand {
  /** What the person sees set out. */
  readonly text: string;
  readonly request: Pick<StartRequest, "key" | "prompt" | "taskId" | "kind" | "deferPrompt">;
  /** The chat is about to open. */
  readonly started?: (chatId: string) => void;
}

interface NewChatStart {
  readonly state: Pick<ExternalStore<NewChatStartState>, "getSnapshot" | "subscribe">;
  /** Starts the chat with what stands in the draft. */
  readonly send: () => Promise<void>;
  /** Starts it with a trained task. */
  readonly startWith: (run: TaskRun) => Promise<void>;
  /** Starts it with a call, in which the coworker speaks first. */
  readonly startBrainstorm: () => Promise<void>;
  /** Sends once more what could not be sent. */
  readonly again: () => Promise<void>;
  /** The same in a new folder, where the one made for the chat is gone. */
  readonly sendToNewFolder: () => Promise<void>;
  /** Gives up the start that is under way, for another one with the same message. */
  readonly restart: () => void;
  readonly stop: () => void;
  readonly clearFailure: () => void;
  /** What kept chats from starting is over: a task that was refused for it sets out, a message waits for the person. */
  readonly unblock: () => void;
  /** Opens the chat when it has started, until the returned function is called. */
  readonly show: () => () => void;
}

/** The AI app, its model and how that is to run. */
type StartEngine = Pick<EngineChoice, "engine" | "model"> & { readonly options: ModelOptions };

type NewChatPlace = Pick<WrittenChat, "coworker_id" | "project_id">;

interface NewChat {
  readonly draftId: string;
  readonly draft: DraftActions;
  readonly planner: ChatStartPlanner;
  /** The AI app and model to start with; "" leaves the choice to the Runtime. */
  readonly getEngine: () => StartEngine;
  /** With whom the chat will be, and in which project. */
  readonly getPlace: () => NewChatPlace;
}

export function createNewChatStart({ draftId, draft, planner, getEngine, getPlace }: NewChat): NewChatStart {
  const state = createExternalStore(WRITING);
  const step = (event: NewChatStartEvent) => {
    if (event.type === "ended" && startsUnderway.get(draftId) === event.start)
      startsUnderway.set(draftId, undefined);
    state.set(newChatStartStep(state.getSnapshot(), event));
  };
  const abandoner = createStartAbandoner();
  let latest = new AbortController();
  /** What the latest start is to bring: the message, or the errand's key. */
  let subject = "";
  let isShown = false;
  /** Where the person began it. Who goes elsewhere still has this screen before them for a moment. */
  let begunAt = currentRoute();
  const isAwaited = () => isShown && currentRoute() === begunAt;
  /** The chat of a message that was sent before the page was loaded. */
  let earlier: { readonly key: string; readonly chatId: string } | null = null;
  /** The chat that takes this screen's place. */
  let next: string | null = null;
  let errand: Errand | null = null;
  /** The key of the next message, once the person has begun to write it. */
  let nextKey: string | null = null;

  function noteEdit(): void {
    if (state.getSnapshot().phase !== "writing" || isEmptyDraft(draft.read())) return;
    nextKey ??= keyOfNewMessage();
    getCoworkerReady({ ...getPlace(), key: nextKey, harness: getEngine().engine || null });
  }

  async function begin(inNewFolder: boolean): Promise<void> {
    if (state.getSnapshot().phase === "starting" || (!errand && startsUnderway.get(draftId))) return;
    const text = draft.read().text.trim();
    const message = errand ? "" : draft.compose(text);
    if (!errand && message === "") return;
    const client = currentRuntime();
    if (!client) return step({ type: "held" });

    const start: Start = errand
      ? { text: errand.text, files: [] }
      : { text, files: draft.read().attachments };
    latest = new AbortController();
    begunAt = currentRoute();
    subject = errand?.request.key ?? message;
    step({ type: "began", start });
    if (!errand) startsUnderway.set(draftId, start);
    const { signal } = latest;
    let failure: StartFailure | null = null;
    try {
      for (let caller: RuntimeCaller | null = client; caller && !signal.aborted; ) {
        failure = errand
          ? await startErrand(caller, errand, signal, inNewFolder)
          : await startSession(caller, start, message, signal, inNewFolder);
        // Under its key it starts one chat, so whoever answers next gets it again.
        const isLost: boolean = failure?.kind === "runtime" && failure.error.code === "runtime_unreachable";
        caller = isLost ? await nextRuntime(caller, signal) : null;
      }
    } catch (error) {
      reportHandledError(error, { site: "chat.start" });
      failure = { ok: false, kind: "data" };
    }
    step({ type: "ended", start, failure });
  }

  /** Whom in a project the message names, where it is not for the lead alone. */
  function receivers(): readonly string[] {
    const named = namedIn(draft.read());
    const { coworker_id: lead, project_id } = getPlace();
    return project_id !== null && named.some((id) => id !== lead) ? named : [];
  }

  async function startSession(
    client: RuntimeCaller,
    { text, files }: Start,
    message: string,
    signal: AbortSignal,
    inNewFolder: boolean,
  ): Promise<StartFailure | null> {
    // Until it has arrived, the draft and then the chat hold it twice: as it was written and as it goes out.
    if (!fitsRecordSize([text, message]))
      return { ok: false, kind: "runtime", error: MESSAGE_TOO_LONG_REFUSAL };
    if (!(await draftsLoaded())) return { ok: false, kind: "draft" };
    const wanted = sendKeyFor(draftId, message, nextKey ?? keyOfNewMessage());
    if (wanted === nextKey) nextKey = null;
    const key = await reserveKey(() => draft.reserveSendKey(message, wanted), signal);
    if (signal.aborted) return null;
    if (key === null) return { ok: false, kind: "draft" };
    takenBack.delete(key);
    await abandoner.settled();
    if (signal.aborted) return null;

    const references = referencesOf(files);
    const named = receivers();
    const isForOthers = named.length > 0;
    const result = await runPlan(client, signal, {
      key,
      prompt: message,
      ...(message !== text && { personText: text }),
      ...(isForOthers && { deferPrompt: true }),
      ...(references.length > 0 && { attachments: references }),
      ...(inNewFolder && {
        replaceMissingFolder: () => draft.reserveSendKey(message, keyOfNewMessage()),
      }),
    });
    if (!result?.ok) return result;
    const { sessionId } = result;
    if (!isForOthers) draft.clearSent(message, references);
    // A page that is lost from here on comes back where the words are.
    if (isAwaited()) {
      // The chat's composer finds the next words there, and the person goes on at the same letter.
      if (!isForOthers) takeAlong(sessionId);
      open(sessionId);
    }
    if (!isForOthers) return null;
    // The thread has begun. From here on this is a message like any other in it.
    const uploads = uploadsOfDraft(files);
    const options = { key, mentions: named, attachments: references, uploads, personText: text };
    const first = createMessage(message, { ...options, draftId: sentDraftKey(sessionId, key) });
    const { tried, behind } = partsOfDraft(draft.read());
    void sendOff(draftId, first, { ...tried, mentions: mentionsOf(tried) }, behind);
    void sendMessage(sessionId, first);
    await appendToDraft(draftId, sessionId);
    return null;
  }

  async function startErrand(
    client: RuntimeCaller,
    { request, started, ...shown }: Errand,
    signal: AbortSignal,
    inNewFolder: boolean,
  ): Promise<StartFailure | null> {
    await abandoner.settled();
    if (signal.aborted) return null;
    /** The errand keeps its new key, so that one chat comes of however many tries. */
    const replaceMissingFolder = async () => {
      const key = crypto.randomUUID();
      errand = { ...shown, ...(started && { started }), request: { ...request, key } };
      return key;
    };
    const result = await runPlan(client, signal, {
      ...request,
      ...(inNewFolder && { replaceMissingFolder }),
    });
    if (!result?.ok) return result;
    errand = null;
    if (!isAwaited()) return null;
    started?.(result.sessionId);
    // Whoever ran a task elsewhere never meant to be on this screen.
    if (request.taskId === undefined) openStartedChat(result.sessionId);
    else continueInStartedChat(result.sessionId);
    return null;
  }

  /** What the person writes here meanwhile belongs into the chat that they see next. */
  function takeAlong(chatId: string): void {
    moveUploads(draftId, chatDraftKey(chatId));
    void appendToDraft(draftId, chatId);
  }

  function open(chatId: string): void {
    next = chatId;
    openStartedChat(chatId);
  }

  /** Null where the person stopped it meanwhile. */
  async function runPlan(
    client: RuntimeCaller,
    signal: AbortSignal,
    request: Omit<StartRequest, "engine" | "model">,
  ): Promise<{ readonly ok: true; readonly sessionId: string } | StartFailure | null> {
    const { engine, model, options } = getEngine();
    const own = subject;
    const run = planner.run(client, {
      ...request,
      ...options,
      engine: engine || null,
      model: model || null,
    });
    const result = await abandoner.first(run, signal);
    if (result === null) {
      void abandoner.abandon(client, run, () =>
        latest.signal === signal ? "stopped" : subject === own ? "wanted" : "replaced",
      );
      return null;
    }
    if (!result.ok) return result;
    const { sessionId } = result;
    const resumed = await abandoner.resume(sessionId, signal);
    if (resumed !== "ok") return resumed === "failed" ? { ok: false, kind: "data" } : null;

    // A session that ended before its coworker got the message gives it to them now. Where that fails, the chat says so.
    if (result.reused) await resumeStart(sessionId, signal);
    if (signal.aborted) return null;
    if (!findChat(sessionId)) await rereadRecord("chats", sessionId);
    return { ok: true, sessionId };
  }

  /** A page that was lost could not clear what it had sent: the message is where it started its chat. */
  async function findEarlier(): Promise<void> {
    const client = currentRuntime();
    const { sendKey: key } = draft.read();
    if (!client || key === null || state.getSnapshot() !== WRITING || startsUnderway.get(draftId)) return;
    const chatId = await planner.chatOf(client, key);
    earlier = chatId === null || (await wasTakenBack(client, chatId)) ? null : { key, chatId };
    clearEarlier();
  }
  function clearEarlier(): void {
    if (!earlier || takenBack.has(earlier.key) || state.getSnapshot() !== WRITING) return;
    const { key, chatId } = earlier;
    const chat = findChat(chatId)?.value;
    if (!chat) return;
    earlier = null;
    if (draft.read().sendKey !== key) return;
    const { behind } = partsOfDraft(draft.read());
    const hasArrived = chat.first_message !== null;
    if (hasArrived) clearArrived(draftId, key);
    // A thread begins before anybody in it has the message, which then goes out from there, as does what was written behind it.
    if (!isShown || (hasArrived && isEmptyDraft(behind))) return;
    takeAlong(chatId);
    open(chatId);
  }

  function stop() {
    latest.abort();
    const current = state.getSnapshot();
    const { sendKey } = draft.read();
    if (current.phase === "starting" && !errand && sendKey !== null) takenBack.add(sendKey);
    if (current.phase === "starting") step({ type: "ended", start: current.start, failure: null });
  }

  const clearFailure = () => step({ type: "mended" });

  return {
    state,
    send() {
      errand = null;
      return begin(false);
    },
    startWith(run) {
      errand = { text: withoutReplyLanguage(run.prompt), request: { ...run, key: crypto.randomUUID() } };
      return begin(false);
    },
    startBrainstorm() {
      errand = {
        text: "",
        request: { kind: "brainstorm", deferPrompt: true, prompt: "", key: crypto.randomUUID() },
        started: setChatOpenIntent,
      };
      return begin(false);
    },
    again: () => begin(false),
    sendToNewFolder: () => begin(true),
    restart() {
      stop();
      void begin(false);
    },
    stop,
    clearFailure,
    unblock() {
      const current = state.getSnapshot();
      if (current.phase !== "writing" || !current.failure) return;
      if (errand) void begin(false);
      else clearFailure();
    },
    show() {
      isShown = true;
      void draftsLoaded().then(findEarlier);
      const stopFollowing = [
        subscribeChats(clearEarlier),
        subscribeDrafts(() => {
          if (!errand && isEmptyDraft(draft.read())) step({ type: "emptied" });
        }, draftId),
        startsUnderway.subscribeTo(draftId, () => void findEarlier()),
        onDraftEdit(draftId, noteEdit),
        onRuntimeChange(() => {
          if (state.getSnapshot().phase === "held" && currentRuntime()) void begin(false);
          else void findEarlier();
        }),
      ];
      return () => {
        isShown = false;
        for (const stop of stopFollowing) stop();
        if (next !== null) takeAlong(next);
        next = null;
      };
    },
  };
}

export type NewChatStarting = ReturnType<typeof useNewChatStart>;

/** The start of a chat, from the screen that shows its draft. */
function useNewChatStart(
  draftId: string,
  planner: ChatStartPlanner,
  engine: StartEngine,
  place: NewChatPlace,
) {
  const draft = useDraftActions(draftId);
  const getEngine = useStableCallback(() => engine);
  const getPlace = useStableCallback(() => place);
  const start = useMemo(
    () => createNewChatStart({ draftId, draft, planner, getEngine, getPlace }),
    [draftId, draft, planner, getEngine, getPlace],
  );
  useEffect(() => start.show(), [start]);
  return { draft, start, state: useStore(start.state), underway: useKeyedStore(startsUnderway, draftId) };
}

export function usePersonalChatStart(coworker: Row<"coworkers">, engine: StartEngine): NewChatStarting {
  const getCoworker = useStableCallback(() => coworker);
  const [planner] = useState(() => createPersonalChatStarter(getCoworker));
  const place = { coworker_id: coworker.id, project_id: null };
  return useNewChatStart(personalDraftKey(coworker.id), planner, engine, place);
}

/** What the person has written stays where it is while they choose whom in the project it is for. */
export function useProjectChatStart(
  projectId: string,
  coworker: Row<"coworkers">,
  engine: StartEngine,
): NewChatStarting {
  const getCoworker = useStableCallback(() => coworker);
  const [planner] = useState(() => createProjectChatStarter(projectId, getCoworker));
  const place = { coworker_id: coworker.id, project_id: projectId };
  return useNewChatStart(newChatDraftKey(projectId, ""), planner, engine, place);
}
