import type { SpawnRequest } from "@mivo/shared/runtime/protocol/tools/sessions";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import { waitUntil } from "@mivo/shared/values/wait-until";
import type { RuntimeContext } from "../context";
import { onSessionNotice } from "../notices";

interface OneAnswer {
  /** How the session's only turn ended, "done" where it ended well. */
  readonly end: string;
  /** The last text of the answer. */
  readonly text: string | null;
}

type Question = Pick<SpawnRequest, "cwd" | "harness" | "model" | "app_scope" | "prompt" | "scratch_chat_id">;

/**
 * Lets an AI app answer one question, in a session that ends with the answer. Refuses what `spawn` refuses. Nobody looks
 * at the session, so whatever it asks is declined.
 */
export async function askOnce(
  { sessions, notices }: Pick<RuntimeContext, "sessions" | "notices">,
  question: Question,
  signal: AbortSignal,
  started: (session: string) => void = () => {},
): Promise<OneAnswer> {
  const { session_id: session } = await sessions.spawn({
    mode: "auto",
    isolation: "shared",
    deliver: "push",
    writable_dirs: [],
    ask_paths: [],
    ...question,
  });
  started(session);
  const end = await untilTurnEnds({ sessions, notices }, session, signal, { declines: true });
  const answer = sessions
    .eventsBefore(session, Number.MAX_SAFE_INTEGER, LAST_EVENTS)
    .findLast(({ type }) => type === "text");
  await sessions.cancel(session, false);
  return { end, text: answer?.type === "text" ? answer.payload.text : null };
}

/** How the only turn of a session that has just started ends: "done" where it ends well. */
export function untilTurnEnds(
  { sessions, notices }: Pick<RuntimeContext, "sessions" | "notices">,
  id: string,
  signal: AbortSignal,
  { declines }: { /** Nobody is there to answer what it asks. */ readonly declines: boolean },
): Promise<string> {
  return waitUntil({
    decide() {
      const status = sessions.status(id);
      const request_id = declines && status?.pending_permission?.request_id;
      if (request_id) queueMicrotask(() => sessions.answerPermission(id, { request_id, decision: "deny" }));
      // It gets its question once more in a moment.
      if (isAtWork(status?.state) || status?.engine_retry_seq !== undefined) return undefined;
      const last = sessions.eventsBefore(id, Number.MAX_SAFE_INTEGER, 1)[0]?.type;
      // Without a turn it waits for the AI app's usage limit to end, unless nobody is signed in there.
      const hasEnded = status?.state !== "done" || status.turns > 0 || last === "login_required";
      return hasEnded ? (last ?? "gone") : undefined;
    },
    sources: [(listener) => onSessionNotice(notices, id, listener)],
    otherwise: "given up",
    signal,
  });
}

const LAST_EVENTS = 500;
