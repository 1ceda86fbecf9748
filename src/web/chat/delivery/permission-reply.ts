import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { useState } from "react";
import { currentRuntime } from "../../stores/current-runtime";
import { useKeyedStore } from "../../stores/keyed-store";
import { createMessage } from "../../stores/message";
import {
  answerFailures,
  type InsteadText,
  type PermissionDecision,
  setPermissionDecision,
} from "../../stores/send-queue";
import { useSessionStatus } from "../../stores/sessions";
import { sendToChat } from "./attempt";
import type { SendResult } from "./outcome";
import { readSessionStatus, statusFreshnessCheck } from "./status-check";

interface PermissionReply {
  readonly request_id: string;
  readonly decision: PermissionDecision;
  readonly instead?: string;
}

const callPermissionReply = async (sessionId: string, permission_reply: PermissionReply) =>
  (await currentRuntime()?.call(sessionTools.send, { session_id: sessionId, permission_reply })) ??
  ({ ok: false, error: NO_ANSWER } as const);

async function sendPermissionReply(
  sessionId: string,
  requestId: string,
  decision: PermissionDecision,
  instead?: InsteadText,
): Promise<SendResult> {
  const reply = await callPermissionReply(sessionId, { request_id: requestId, decision });
  if (!reply.ok) return reply;
  setPermissionDecision(sessionId, requestId, decision, instead);
  return { ok: true };
}

/** Says no, and what to do instead. */
async function denyWithInstead(sessionId: string, requestId: string, text: string): Promise<SendResult> {
  const reply = await callPermissionReply(sessionId, {
    request_id: requestId,
    decision: "deny",
    instead: text,
  });
  if (reply.ok) {
    setPermissionDecision(sessionId, requestId, "deny", { text, echoed: false });
    return { ok: true };
  }
  if (reply.error.code !== "invalid_params") return reply;
  // An older Runtime takes no text with the answer, so the text follows as a message.
  const denied = await sendPermissionReply(sessionId, requestId, "deny", { text, echoed: true });
  if (!denied.ok) return denied;
  return sendToChat(sessionId, createMessage(text));
}

/** Answers a request; a failure is kept with the request until the next try. */
export async function answerPermission(
  sessionId: string,
  requestId: string,
  decision: PermissionDecision,
  text?: string,
): Promise<SendResult> {
  answerFailures.set(requestId, undefined);
  const result =
    text === undefined
      ? await sendPermissionReply(sessionId, requestId, decision)
      : await denyWithInstead(sessionId, requestId, text);
  if (result.ok) void refreshPendingMark(sessionId);
  else answerFailures.set(requestId, result.error);
  return result;
}

/** The session no longer waits for the person; its next event may take a while. */
async function refreshPendingMark(sessionId: string) {
  const runtime = currentRuntime();
  if (!runtime) return;
  const takeOver = statusFreshnessCheck(sessionId);
  const status = await readSessionStatus(runtime, sessionId);
  if (status.ok) takeOver(status.data);
}

/** Runs a command of the chat's screen and offers it again when it fails. */
export type RunCommand = (start: (finish: (result: SendResult) => void) => void, again: () => void) => void;

export interface PermissionAnswers {
  /** The request that is being answered. */
  readonly answering: string | null;
  /** Why the last answer did not arrive, for as long as its request waits. */
  readonly failure: RuntimeErrorData | null;
  /** The session that has asked for what was answered last. */
  readonly session: string;
  readonly approve: (requestId: string, session?: string) => void;
  readonly deny: (requestId: string, session?: string) => void;
  readonly instead: (requestId: string, text: string, session?: string) => void;
}

/**
 * The answers to the requests of a chat and of its helpers, whose sessions are named. `onAnswer`: the buttons that
 * the person used are about to go.
 */
export function usePermissionAnswers(
  sessionId: string,
  run: RunCommand,
  onAnswer?: () => void,
): PermissionAnswers {
  const [answering, setAnswering] = useState<string | null>(null);
  const [last, setLast] = useState({ session: sessionId, requestId: "" });
  const failure = useKeyedStore(answerFailures, last.requestId);
  const isOpen = useSessionStatus(last.session)?.pending_permission?.request_id === last.requestId;

  function answer(session: string, requestId: string, decision: PermissionDecision, text?: string) {
    setAnswering(requestId);
    setLast({ session, requestId });
    onAnswer?.();
    run(
      async (finish) => {
        const result = await answerPermission(session, requestId, decision, text);
        setAnswering((current) => (current === requestId ? null : current));
        finish(result);
      },
      () => answer(session, requestId, decision, text),
    );
  }
  return {
    answering,
    failure: (isOpen && failure) || null,
    session: last.session,
    approve: (requestId, session = sessionId) => answer(session, requestId, "allow"),
    deny: (requestId, session = sessionId) => answer(session, requestId, "deny"),
    instead: (requestId, text, session = sessionId) => answer(session, requestId, "deny", text),
  };
}
