import type { SpawnRequest } from "@mivo/shared/runtime/protocol/tools/sessions";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import { waitUntil } from "@mivo/shared/values/wait-until";
import type { RuntimeContext } from "../context";
import { onSessionNotice } from "../notices";

interface OneAnswer {
  /** How the session's only turn ended, "done" where it ended well. */
  readonly end: string;
  /** All that it said, whatever it did in between. */
  readonly text: string;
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
  const texts = sessions
    .eventsBefore(session, Number.MAX_SAFE_INTEGER, LAST_EVENTS)
    .flatMap((event) => (event.type === "text" ? event.payload.text : []));
  await sessions.cancel(session, false);
  return { end, text: texts.join("\n\n") };
}

function declineAsked(sessions: RuntimeContext["sessions"], id: string): void {
  const { pending_permission: permission, pending_question: question } = sessions.status(id) ?? {};
  if (permission) sessions.answerPermission(id, { request_id: permission.request_id, decision: "deny" });
  if (question) sessions.leaveQuestion(id, question.request_id);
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
      if (declines && (status?.pending_permission || status?.pending_question))
        queueMicrotask(() => declineAsked(sessions, id));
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
