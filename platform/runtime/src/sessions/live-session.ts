import { setTimeout as sleep } from "node:timers/promises";
import { SIGN_IN_CLASH_TEXT } from "@mivo/shared/engines/contract";
import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { DeliveryState, NormalisedEvent } from "@mivo/shared/runtime/protocol/events";
import type { HeldReason } from "@mivo/shared/runtime/protocol/held-send";
import { insteadMessageKey } from "@mivo/shared/runtime/protocol/ids";
import type { ModelOptions } from "@mivo/shared/runtime/protocol/model-options";
import type { SendAnswer } from "@mivo/shared/runtime/protocol/tools/sessions";
import type { RuntimeContext } from "../context";
import {
  AgentError,
  type AgentFailure,
  type AgentListener,
  TOOLS_REOPENED,
  TOOLS_UNAVAILABLE,
  type TurnEnd,
} from "../harness/agent";
import { AI_APPS } from "../harness/apps";
import { createAgentProcess } from "./agent-process";
import { createAsks, type Record } from "./asks";
import { createCallChecks, type HookedCall } from "./call-checks";
import { conversationContext } from "./conversation-context";
import type { Outgoing } from "./outbox";
import type { PermissionReply } from "./sessions";
import type { SessionRow, SessionStore } from "./store";
import { createTextJournal } from "./text-journal";
import { createTextWriter } from "./text-writer";
import { endEvents, type TurnStop } from "./turn-end";

const SILENT_MS = 5 * 60_000;
const IDLE_MS = 15 * 60_000;
const RETRY_MS = 2000;

interface Turn {
  readonly number: number;
  readonly message: Outgoing;
  stop: TurnStop | null;
  wasRead: boolean;
  /** Its message has failed before. */
  readonly isAgain: boolean;
  ended: Promise<void>;
  /** Aborts once nobody waits for the turn's calls any more. */
  readonly over: AbortController;
}

const CARELESS: AgentFailure = {
  type: "failed",
  message:
    "The AI app ran a step without asking first, so the limits of this chat cannot hold. It was stopped.",
  code: "harness_error",
};

/** What a session needs from around it. */
interface LivePorts {
  readonly context: RuntimeContext;
  readonly store: SessionStore;
  readonly record: Record;
  /** The AI app took the session's first message, or could not. */
  firstMessageSettled(message: Outgoing, failure: AgentFailure | null): void;
}

export type LiveSession = ReturnType<typeof createLiveSession>;

/** The part of a session that lives in this process: its AI app, the turn under way, what it waits for. */
export function createLiveSession(id: string, { context, store, firstMessageSettled, ...ports }: LivePorts) {
  const { now, notices, connectors, attachments } = context;
  let turn: Turn | null = null;
  /** Goes before all other messages that wait. */
  let steeredKey: string | null = null;
  let openCalls = 0;
  let isStalled = false;
  let activeAt = now();
  /** The AI app was ended because it does not ask before its steps. */
  let isCareless = false;
  /** The AI app works without Mivo's tools; null: nobody has looked yet. */
  let isToolless: boolean | null = null;
  const lacksTools = () => {
    isToolless ??= store.lacksTools(id);
    return isToolless;
  };
  /** Gives a message to the AI app again that failed only for the moment. */
  let retry: NodeJS.Timeout | null = null;
  function endRetry(): void {
    if (retry) clearTimeout(retry);
    retry = null;
  }
  /** The daemon ends: what is still under way is settled by the next one. */
  let isAbandoned = false;

  /** What the AI app told while the store took nothing; it goes before all that is recorded later. */
  let unsaved: readonly NormalisedEvent[] = [];
  const record: Record = (events, change) => {
    ports.record([...unsaved, ...events], change);
    unsaved = [];
  };
  /** Records what nobody would tell a second time. */
  function keep(event: NormalisedEvent): void {
    try {
      record([event]);
    } catch (error) {
      if (!isStoreUnable(error)) throw error;
      unsaved = [...unsaved, event];
    }
  }

  const asks = createAsks(id, store, record, now);
  const journal = createTextJournal(context.directory, id);
  const writer = createTextWriter({
    piece(message_id, delta) {
      journal.append(message_id, delta);
      notices.publish({ type: "text_delta", session_id: id, message_id, delta });
    },
    whole(message_id, text) {
      keep({ type: "text", payload: { text, message_id } });
      if (unsaved.length === 0) journal.clear();
    },
  });

  const row = (): SessionRow => {
    const found = store.get(id);
    if (!found) throw new Error(`Session ${id} is gone`);
    return found;
  };
  const delivery = ({ key }: Outgoing, state: DeliveryState): NormalisedEvent => ({
    type: "message_delivery",
    payload: { session_id: id, key, state, at: now(), ...(turn ? { turn_seq: turn.number } : {}) },
  });

  /** Any sign of life: the message has been read, and the AI app responds. */
  function noteActivity(): void {
    activeAt = now();
    if (!turn) return;
    if (!turn.wasRead) {
      turn.wasRead = true;
      keep(delivery(turn.message, "read"));
    }
    if (isStalled) {
      isStalled = false;
      record([], () => store.change(id, { state: "running" }));
    }
  }

  const listener: Omit<AgentListener, "exited"> = {
    text(delta, source) {
      if (!turn || isAbandoned) return;
      noteActivity();
      writer.write(delta, source);
    },
    event(event) {
      if (isAbandoned) return;
      noteActivity();
      writer.finish();
      if (event.type === "warning" && event.payload.code === TOOLS_UNAVAILABLE) isToolless = true;
      if (event.type === "tool_call") openCalls += 1;
      if (event.type === "tool_result") openCalls -= 1;
      keep(event);
      if (!checks.hasRunUnasked(event, app.hasAsked())) return;
      isCareless = true;
      void app.rest();
    },
    contextUsage(usage) {
      if (!isAbandoned) store.setContextUsage(id, usage);
    },
    turnUsage(usage) {
      if (!isAbandoned) store.addTurnUsage(id, usage);
    },
    async permission(question, call) {
      if (turn?.stop) return "cancelled";
      writer.finish();
      const decision = await checks.asked(question, call);
      if (decision) return decision;
      const { mode } = row();
      if (mode === "yolo" && !turn?.stop) return "allow";
      if (!turn || turn.stop) return "cancelled";
      noteActivity();
      writer.finish();
      return asks.askPermission(question, mode);
    },
    async question(questions) {
      if (!turn || turn.stop) return null;
      noteActivity();
      writer.finish();
      return asks.askQuestion(questions);
    },
  };

  const app = createAgentProcess(id, { context, store, record, row, listener });
  const checks = createCallChecks(id, {
    context,
    store,
    record,
    asks,
    row,
    servers: app.servers,
    fenced: app.fenced,
    turn: () => (turn && !turn.stop ? turn.over.signal : null),
  });
  const ready = () => {
    activeAt = now();
    return app.ready();
  };

  function begin(message: Outgoing, wasHeld: boolean, isAgain = false): void {
    endRetry();
    const number = row().turns + (isAgain ? 0 : 1);
    const current: Turn = {
      number,
      message,
      stop: null,
      // The person hears only of their own messages that they were read.
      wasRead: !wasHeld || message.goesOn === true,
      isAgain,
      ended: Promise.resolve(),
      over: new AbortController(),
    };
    turn = current;
    const accept = () => {
      if (isAgain) {
        record([], () => {
          store.change(id, { state: "running" });
          store.continueHeld(id);
        });
        return;
      }
      const { key, text, personText, author, isFirst, attachments, sender } = message;
      const user_message: NormalisedEvent = {
        type: "user_message",
        payload: {
          text,
          ...(personText === null || (personText === text && author === "person")
            ? {}
            : { person_text: personText }),
          author,
          attachments: attachments.length > 0 ? [...attachments] : null,
          source: isFirst ? "spawn" : "send",
          key,
          ...(sender === undefined ? {} : { sender_session_id: sender }),
        },
      };
      const sent = wasHeld && !isFirst ? [delivery(message, "sent")] : [];
      record([user_message, ...sent], () => {
        store.change(id, { state: "running", turns: number });
        store.startTurn(id, number, text);
        if (wasHeld) store.release(id, key, "sent");
        else store.keepSendKey(id, message);
        if (isFirst) firstMessageSettled(message, null);
      });
    };
    try {
      // A first message stays with its chat until the AI app is there to take it.
      if (!message.isFirst) accept();
    } catch (error) {
      turn = null;
      throw error;
    }
    current.ended = take(current, accept).catch((error: unknown) => {
      context.log("error", "A turn could not be settled", { session_id: id, error: String(error) });
    });
  }

  async function take(current: Turn, accept: () => void): Promise<void> {
    const { message } = current;
    let end: TurnEnd;
    let hasStarted = false;
    isCareless = false;
    try {
      // An app only takes connectors, folders and some of its limits at its start, and may see since an update.
      const isBlind =
        app.agent()?.takesPictures === false && message.attachments.some(({ kind }) => kind === "image");
      const needsStart =
        isBlind || connectors.haveChanged(id, store.workplaceOf(id)) || app.lacksFiles() || app.isOutdated();
      if (app.agent() && needsStart) await app.rest();
      // No message goes out under limits that are still being worked out.
      const place = store.limitsPlaceOf(id);
      if (place) await context.limits.forJudge(place, current.over.signal);
      const agent = await ready();
      // The next daemon delivers a first message that was not taken yet.
      if (isAbandoned) return;
      hasStarted = true;
      if (message.isFirst) accept();
      const extra = app.isFresh() || current.number === 1 ? conversationContext(context, store, id) : null;
      const files = await attachments.forAgent(id, message.attachments);
      end = current.stop
        ? { type: "stopped" }
        : await agent.send({ context: extra, text: message.text, files });
      app.wasTold();
      if (isCareless) end = CARELESS;
    } catch (error) {
      end =
        error instanceof AgentError ? error.failure : { type: "failed", message: String(error), code: null };
    }
    if (isAbandoned) return;
    await untilStored(() => {
      // One that was stopped before it got anywhere goes out when the session is resumed.
      if (!hasStarted && message.isFirst && !current.stop && "message" in end)
        firstMessageSettled(message, end);
      settle(current, end, hasStarted);
    });
    await untilStored(takeNext);
  }

  /** A full disk must not leave a session busy for ever: its turn goes on to its end once there is room. */
  async function untilStored(change: () => void): Promise<void> {
    while (!isAbandoned) {
      try {
        change();
        return;
      } catch (error) {
        context.log("error", "A turn could not be settled", { session_id: id, error: String(error) });
        await sleep(RETRY_MS, undefined, { ref: false });
      }
    }
  }

  function settle(current: Turn, end: TurnEnd, hasStarted: boolean): void {
    current.over.abort();
    writer.finish();
    asks.cancelAll();
    openCalls = 0;
    isStalled = false;
    const { harness_id: harness } = row();
    const isCancelled = current.stop === "cancelled" || current.stop === "cancelled_by_person";
    const isClash = end.type === "failed" && SIGN_IN_CLASH_TEXT.test(end.message);
    if (isClash && hasStarted && !current.stop && !current.isAgain) tryLater(current);
    const state = isCancelled ? "cancelled" : end.type === "failed" && !retry ? "failed" : "done";
    const events = endEvents(end, harness, current.stop, hasStarted);
    record(events, () => {
      store.change(id, { state, ended_at: state === "done" ? null : now() });
      // They go out with the next message, once the person has seen why the session stands still.
      if (state !== "done" || retry || end.type === "login_required" || end.type === "rate_limited")
        store.stopHeld(id);
    });
    turn = null;
  }

  function tryLater({ message, wasRead }: Turn): void {
    endRetry();
    retry = setTimeout(() => {
      void untilStored(() => {
        if (!turn) begin({ ...message, isFirst: false }, !wasRead, true);
      });
    }, context.signInRetryMs);
    retry.unref();
  }

  function takeNext(): void {
    if (turn) return;
    const waiting = store.held(id).filter((message) => message.state === "held");
    const next = waiting.find(({ key }) => key === steeredKey) ?? waiting[0];
    if (next) begin(next, true);
    steeredKey = null;
  }

  /** Whether the AI app goes without connectors or without Mivo's tools, for which it could be started anew. */
  const lacksServers = () => Boolean(connectors.reportOf(id)?.left_out.length) || lacksTools();

  function heldReason(): HeldReason {
    if (asks.permission()) return "needs_approval";
    if (asks.question()) return "waiting_for_answer";
    if (!app.agent()) return "waiting_for_start";
    return isStalled ? "session_stalled" : "waiting_for_turn_end";
  }

  const strategy = () => AI_APPS[EngineIdSchema.parse(row().harness_id)].steering;

  /** Where a message stands that has been accepted. */
  function outcomeOf(key: string): SendAnswer {
    const place = store.held(id).findIndex((message) => message.key === key);
    if (place < 0) return {};
    return { queued: true, position: place + 1, state: "held", strategy: strategy(), reason: heldReason() };
  }

  /** Gives the message to the AI app, or keeps it until the turn under way allows it. */
  function deliver(message: Outgoing, steer: boolean): SendAnswer {
    const hold = (state: DeliveryState) => record([delivery(message, state)], () => store.hold(id, message));
    if (!turn) {
      store.continueHeld(id);
      if (store.held(id).length === 0) {
        begin(message, false);
        return {};
      }
      // Messages that have waited longer go first.
      hold("held");
      takeNext();
      return outcomeOf(message.key);
    }
    if (!steer || strategy() === "turn_end" || heldReason() !== "waiting_for_turn_end") {
      hold("held");
      return outcomeOf(message.key);
    }
    hold("sent");
    steeredKey = message.key;
    turn.stop ??= "steered";
    app.agent()?.interrupt();
    return { state: "sent", strategy: strategy() };
  }

  return {
    asks,
    heldReason,
    outcomeOf,
    deliver,
    rest: app.rest,
    isRunning: () => turn !== null,
    isRetrying: () => retry !== null,
    isCareless: () => isCareless,
    fenced: app.fenced,
    hasAgent: () => app.agent() !== null || app.isOpening(),
    activeAt: () => activeAt,
    unfinishedText: writer.unfinished,

    /** Has the AI app start anew where its own settings do not fit the limits any more, at the latest for the next turn. */
    async renew(): Promise<void> {
      if (!turn && app.isOutdated()) await app.rest();
    },

    /** Answers an AI app that asks before a call; see `hooked`. */
    async checkCall(call: HookedCall): Promise<string | null> {
      if (turn) noteActivity();
      app.noteAsked();
      return checks.hooked(call);
    },

    lacksServers,

    /** The AI app has connected to Mivo's tools. */
    noteTools(): void {
      if (isAbandoned || !lacksTools()) return;
      isToolless = false;
      keep({ type: "warning", payload: { message: "Mivo's tools are there again", code: TOOLS_REOPENED } });
    },

    /** Gets the AI app ready for the next message; rejects with an `AgentError`. */
    async warm(): Promise<void> {
      // What could not be used may have come back.
      if (app.agent() && !turn && lacksServers()) await app.rest();
      await ready();
    },

    /** Begins with the message that has waited since the session's start. */
    deliverFirst(message: Outgoing): void {
      if (!turn) begin(message, true);
    },

    /** Goes on with the messages that have waited for a turn to end. */
    deliverNext: () => void untilStored(takeNext),

    answerPermission(reply: PermissionReply): void {
      asks.answerPermission(reply);
      if (reply.decision === "allow" || !reply.instead) return;
      // The AI app only hears "no" to its request; what to do instead is the next thing it reads.
      const key = insteadMessageKey(reply.request_id);
      const message = {
        key,
        text: reply.instead,
        author: "person",
        isFirst: false,
        attachments: [],
      } as const;
      deliver({ ...message, personText: null }, true);
    },

    async cancel(byPerson: boolean): Promise<void> {
      if (!turn) {
        endRetry();
        record([], () => {
          store.change(id, { state: "cancelled", ended_at: now() });
          store.stopHeld(id);
        });
        void app.rest();
        return;
      }
      const { ended } = turn;
      turn.stop = byPerson ? "cancelled_by_person" : "cancelled";
      turn.over.abort();
      asks.cancelAll();
      app.agent()?.interrupt();
      app.abortOpening();
      await ended;
    },

    /** Rejects with an `AgentError`. */
    async setMode(mode: SessionMode): Promise<void> {
      const change = () => record([], () => store.change(id, { mode }));
      // To be asked counts at once, whatever the AI app makes of it.
      if (mode === "auto") change();
      await app.agent()?.setMode(mode);
      if (mode !== "auto") change();
    },

    /** The AI app, which is started for it; rejects with an `AgentError`. */
    ready,
    agent: app.agent,

    async setModel(
      model: string,
      { effort_level, fast }: Pick<ModelOptions, "effort_level" | "fast">,
    ): Promise<void> {
      const agent = await ready();
      await agent.setModel(model);
      if (effort_level) await agent.setEffort(effort_level);
      if (fast !== undefined) await agent.setFast(fast);
      const { isFast } = agent;
      record([], () =>
        store.change(id, {
          model: agent.model ?? model,
          fast: isFast === null ? null : isFast ? 1 : 0,
          ...(effort_level && { effort_level }),
        }),
      );
    },

    /** Notices an AI app that has gone silent, and ends one that nobody has needed for a while. */
    check(): void {
      const quietMs = now() - activeAt;
      if (!turn) {
        if (app.agent() && quietMs > IDLE_MS) void app.rest();
        return;
      }
      if (isStalled || openCalls > 0 || asks.permission() || asks.question() || quietMs < SILENT_MS) return;
      isStalled = true;
      record([], () => store.change(id, { state: "stalled" }));
    },

    /** Leaves everything as it is, for the next daemon to go on from. */
    async abandon(): Promise<void> {
      endRetry();
      try {
        writer.finish();
        record([]);
      } catch (error) {
        context.log("error", "What happened last could not be kept", {
          session_id: id,
          error: String(error),
        });
      }
      isAbandoned = true;
      turn?.over.abort();
      app.abortOpening();
      await app.rest();
    },
  };
}

/** Whether the store may take later what it refused: a full disk, not a wrong value. */
const isStoreUnable = (error: unknown): boolean =>
  /^SQLITE_(?!CONSTRAINT|MISMATCH|TOOBIG)/.test(String((error as { readonly code?: unknown } | null)?.code));
