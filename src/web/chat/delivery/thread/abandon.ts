import { type RuntimeCaller, untilAborted } from "@mivo/shared/runtime/calling/call";
import { resumeChat } from "../resume";
import { cancelSession } from "../stop";
import { resumeFirstDelivery } from "./first-delivery";

type Started = { readonly ok: true; readonly sessionId: string } | { readonly ok: false };

/** Takes back the start of a chat that the person stopped before it was there. */
export function createStartAbandoner() {
  let abandoned: { readonly sessionId: string; readonly stopped: Promise<unknown> } | null = null;
  return {
    /** The start's answer, or null as soon as the person stops it. */
    first: <T>(start: Promise<T>, signal: AbortSignal): Promise<T | null> => untilAborted(start, signal),

    /** Stops the session when it comes after all, unless it is wanted again by then. */
    async abandon(client: RuntimeCaller, start: Promise<Started>, isWanted: () => boolean): Promise<void> {
      const started = await start.catch(() => null);
      if (!started?.ok || isWanted()) return;
      const { sessionId } = started;
      abandoned = { sessionId, stopped: cancelSession(client, sessionId, "person").catch(() => null) };
      await abandoned.stopped;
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
      if (earlier?.sessionId !== sessionId) return outcome();
      const resumed = await resumeChat(sessionId, signal);
      if (!resumed.ok) return signal.aborted ? "aborted" : "failed";
      const delivered = await resumeFirstDelivery(sessionId, signal);
      return delivered?.ok === false && !signal.aborted ? "failed" : outcome();
    },
  };
}
