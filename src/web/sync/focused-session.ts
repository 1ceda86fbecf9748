import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { SocketFrame } from "@mivo/shared/runtime/protocol/socket-frames";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { currentRoute } from "../router/router";
import { findChat } from "../stores/records";
import { applySessionStatus, findSession } from "../stores/sessions";
import { isAnchoredChatRoute, replayChatHistory } from "./history-replay";
import { focusedSession, type SessionFollower } from "./session-follower";
import { resumeWarm, sessionStatus } from "./session-readers";

interface FocusedSessionOptions {
  readonly follower: Pick<SessionFollower, "follow" | "watchFocused">;
  /** Whether the load with these tools is still the page's current one. */
  isCurrent(tools: RuntimeCaller, load: number): boolean;
  /** Ends with the load. */
  signal(): AbortSignal;
  /** Keeps the status in the copy on this computer. */
  keepStatus(status: SessionStatus): void | Promise<void>;
}

/** Runs one stage of a load; null when the load was given up meanwhile. */
type RunStage = <T>(
  stage: "focused_status" | "focused_history",
  work: () => Promise<T>,
  isOk: (result: T | null) => boolean,
) => Promise<T | null>;

/** Keeps the status and the history of the chat on screen fresh. */
export function createFocusedSession({ follower, isCurrent, signal, keepStatus }: FocusedSessionOptions) {
  /** How often each session changed: an answer that was on its way meanwhile is out of date. */
  const changes = new Map<string, number>();
  let lastContinuation: string | undefined;
  let historyGeneration = 0;

  /** Reads and applies a session's status; false when it could not be read or the page has moved on. */
  async function readStatus(tools: RuntimeCaller, load: number, sessionId: string): Promise<boolean> {
    const seenChanges = changes.get(sessionId);
    const generation = historyGeneration;
    const isStale = () => !isCurrent(tools, load) || historyGeneration !== generation;
    const isOvertaken = () => changes.get(sessionId) !== seenChanges;

    const answer = await sessionStatus(tools, sessionId);
    if (isStale() || !answer.ok) return false;
    if (isOvertaken()) return true;
    await keepStatus(answer.data);
    if (isStale()) return false;
    if (isOvertaken()) return true;
    applySessionStatus(answer.data);
    follower.follow(answer.data);
    return true;
  }

  async function readHistory(tools: RuntimeCaller, load: number, sessionId: string): Promise<void> {
    const scope = signal();
    await replayChatHistory(
      tools,
      sessionId,
      () => isCurrent(tools, load) && !scope.aborted && focusedSession() === sessionId,
      follower.watchFocused,
      (id) => readStatus(tools, load, id),
      lastContinuation,
    );
  }

  return {
    readStatus,
    readHistory,

    noteChange(sessionId: string): void {
      changes.set(sessionId, (changes.get(sessionId) ?? 0) + 1);
    },
    noteContinuation({ session_id, seq }: Pick<SocketFrame<"event">, "session_id" | "seq">): void {
      lastContinuation = `${session_id}:${seq}`;
    },

    /** For a chat that the person just came to. */
    async open(tools: RuntimeCaller, load: number, sessionId: string): Promise<void> {
      await readStatus(tools, load, sessionId);
      if (!isCurrent(tools, load)) return;
      const isWarm = !isAnchoredChatRoute(sessionId) && mayResumeWarm(sessionId);
      await Promise.all([
        isWarm ? resumeWarm(tools, sessionId) : undefined,
        readHistory(tools, load, sessionId),
      ]);
    },

    /** Has the chat on screen read before everything else; at the page's start its screen may still be on its way. */
    show(): void {
      const route = currentRoute();
      const sessionId = focusedSession() ?? (route.name === "chat" ? route.sessionId : null);
      if (sessionId !== null) follower.watchFocused(sessionId);
    },

    /** For the chat that is on screen while the page loads. */
    async duringLoad(tools: RuntimeCaller, load: number, runStage: RunStage): Promise<void> {
      const sessionId = focusedSession();
      if (sessionId === null) return;
      const scope = signal();
      follower.watchFocused(sessionId);
      await runStage("focused_status", () => readStatus(tools, load, sessionId), Boolean);
      if (scope.aborted) return;
      await runStage(
        "focused_history",
        async () => {
          await readHistory(tools, load, sessionId);
          return true;
        },
        (result) => result !== null,
      );
    },

    /** The Runtime's store was replaced: what is being read now belongs to the old one. */
    resetHistory(): void {
      historyGeneration += 1;
    },
  };
}

/** Whether the AI app behind a chat whose turn is done should be started before the next message. */
function mayResumeWarm(sessionId: string): boolean {
  if (findSession(sessionId)?.state !== "done") return false;
  const chat = findChat(sessionId)?.value;
  return !chat || (!chat.training && chat.active_session_id === sessionId);
}
