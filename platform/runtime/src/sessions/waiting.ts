import type { RuntimeContext } from "../context";
import { deliveryEvent, type HeldMessage, type Outgoing } from "./outbox";
import type { SessionLog } from "./session-log";
import type { SessionStore } from "./store";

interface WaitingPorts {
  readonly context: RuntimeContext;
  readonly store: SessionStore;
  readonly log: SessionLog;
}

/** What goes to a session's AI app after the turn under way: messages, or one once more that failed for the moment. */
export function createWaiting(id: string, { context, store, log }: WaitingPorts) {
  /** Goes before all other messages that wait. */
  let firstKey: string | null = null;
  /** Changes the course of what the AI app does, once that has read what was written before. */
  let steeringKey: string | null = null;
  let retry: NodeJS.Timeout | null = null;

  function endRetry(): void {
    if (retry) clearTimeout(retry);
    retry = null;
  }

  return {
    /** Keeps the message until the turn under way has ended. One for whose sake that ends now is "sent". */
    hold(message: Outgoing, state: "held" | "sent", turn?: number, goesFirst = false): void {
      const event = deliveryEvent(id, message.key, state, context.now(), turn);
      log.record([event], () => store.hold(id, message));
      if (state !== "sent") return;
      if (goesFirst) firstKey = message.key;
      else steeringKey = message.key;
    },

    /** Has the next message begin, where one may go out. */
    passOn(begin: (message: HeldMessage) => void): void {
      const waiting = store.held(id).filter((message) => {
        if (store.isStillWanted(id, message)) return message.state === "held";
        const event = deliveryEvent(id, message.key, "cancelled", context.now());
        log.record([event], () => store.takeBack(id, message.key));
        return false;
      });
      const next = waiting.find(({ key }) => key === firstKey) ?? waiting[0];
      firstKey = null;
      if (next?.key === steeringKey || !waiting.some(({ key }) => key === steeringKey)) steeringKey = null;
      if (next) begin(next);
    },
    /** Whether the turn under way is to end as soon as its message was read. */
    isSteering: () => steeringKey !== null,

    tryLater(begin: () => void): void {
      endRetry();
      retry = setTimeout(() => void log.untilStored(begin), context.signInRetryMs);
      retry.unref();
    },
    endRetry,
    isRetrying: () => retry !== null,
  };
}
