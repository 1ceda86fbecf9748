import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { untilAborted } from "@mivo/shared/values/until-aborted";
import { confirmLifecycle } from "../../../runtime/lifecycle";
import { resumeStart } from "../resume";
import { cancelSession } from "../stop";

type Started = { readonly ok: true; readonly sessionId: string } | { readonly ok: false };

/** All that is told of a session whose coworker has not begun to work. */
const BEFORE_WORK: ReadonlySet<SessionEvent["type"]> = new Set([
  "user_message",
  "message_delivery",
  "interrupted",
  "warning",
]);

/** Removes the chat that was stopped for another message, unless its coworker has done something by then. */
async function removeUnbegun(client: RuntimeCaller, chatId: string): Promise<void> {
  const log = await client.call(sessionTools.events, { session_id: chatId });
  if (log.ok && log.data.events.every(({ type }) => BEFORE_WORK.has(type)))
    await confirmLifecycle("chat", "remove", chatId);
}

/** Takes back the start of a chat that the person stopped before it was there. */
export function createStartAbandoner() {
  let abandoned: {
    readonly client: RuntimeCaller;
    readonly sessionId: string;
    readonly stopped: Promise<unknown>;
  } | null = null;
  return {
    /** The start's answer, or null as soon as the person stops it. */
    first: <T>(start: Promise<T>, signal: AbortSignal): Promise<T | null> => untilAborted(start, signal),

    /** Stops the session when it comes after all, unless it is wanted again by then. */
    async abandon(
      client: RuntimeCaller,
      start: Promise<Started>,
      fate: () => "stopped" | "wanted" | "replaced",
    ): Promise<void> {
      const started = await start.catch(() => null);
      if (!started?.ok || fate() === "wanted") return;
      const { sessionId } = started;
      const stopped = cancelSession(client, sessionId, "person").catch(() => null);
      abandoned = { client, sessionId, stopped };
      await stopped;
      if (fate() === "replaced") await removeUnbegun(client, sessionId);
    },

    /** Ends when the abandoned session has stopped. */
    async settled(): Promise<void> {
      await abandoned?.stopped;
    },

    /** Brings the abandoned session back, with its first message, where a new start gave the same one. */
    async resume(sessionId: string, signal: AbortSignal): Promise<"ok" | "aborted" | "failed"> {
      const earlier = abandoned;
      abandoned = null;
      const outcome = () => (signal.aborted ? "aborted" : "ok");
      if (earlier?.sessionId !== sessionId) {
        if (earlier) void removeUnbegun(earlier.client, earlier.sessionId);
        return outcome();
      }
      const resumed = await resumeStart(sessionId, signal);
      return resumed.ok || signal.aborted ? outcome() : "failed";
    },
  };
}
