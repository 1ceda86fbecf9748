import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { SocketFrame } from "@mivo/shared/runtime/protocol/socket-frames";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import type { Schedule } from "@mivo/shared/values/schedule";
import { watchEngineEvents } from "../engines/apps/event-reports";
import { findSession } from "../stores/sessions";
import { isReadOnly } from "../ui/read-only";
import { createEventBatcher, createStatusBatcher, createTextDeltaBatcher } from "./event-batcher";
import { createFocusedSession } from "./focused-session";
import { createSessionFollower, focusedSession } from "./session-follower";
import { watchSessionMessages } from "./session-messages";

interface SessionStreamsOptions {
  readonly schedule: Schedule;
  readonly now?: () => number;
  /** The event socket's client. */
  watch(sessionId: string): void;
  unwatch(sessionId: string): void;
  /** The caller that the page uses now, and the number of the load that it came with. */
  tools(): RuntimeCaller | null;
  loadNumber(): number;
  isCurrent(tools: RuntimeCaller, load: number): boolean;
  signal(): AbortSignal;
  isLoading(): boolean;
  /** Takes a status that came while the page loads. */
  onStatusDuringLoad(status: SessionStatus): void;
  /** The Runtime tells of a session that is not in the list. */
  onUnlisted(sessionId: string): void;
  keepStatus(status: SessionStatus): void | Promise<void>;
  /** Shows the events that were saved on this computer. */
  paintSaved(sessionId: string): void;
  refreshHarnesses(): void;
  /** Passes the event on, to views that show files. */
  onEvent?(frame: SocketFrame<"event">): void;
}

export type SessionStreams = ReturnType<typeof createSessionStreams>;

/** Takes what the event socket tells of sessions to the page's stores, in the order in which it came. */
export function createSessionStreams(options: SessionStreamsOptions) {
  const events = createEventBatcher(options.schedule, options.now);
  const deltas = createTextDeltaBatcher(options.schedule);
  const statuses = createStatusBatcher(options.schedule, options.now);
  const follower = createSessionFollower({ watch: options.watch, unwatch: options.unwatch, onFocus });
  const focused = createFocusedSession({
    follower,
    isCurrent: options.isCurrent,
    signal: options.signal,
    keepStatus: options.keepStatus,
  });
  const stopWatching = [watchEngineEvents(), watchSessionMessages()];

  function onFocus(sessionId: string) {
    if (isReadOnly()) {
      options.paintSaved(sessionId);
      return;
    }
    options.watch(sessionId);
    const tools = options.tools();
    if (tools) void focused.open(tools, options.loadNumber(), sessionId);
  }

  async function rereadStatus(frame: SocketFrame<"event">) {
    const isContinuation = frame.event.type === "continuation_changed";
    focused.noteChange(frame.session_id);
    if (isContinuation) focused.noteContinuation(frame);
    const tools = options.tools();
    if (!tools) return;
    const load = options.loadNumber();
    await focused.readStatus(tools, load, frame.session_id);
    const chat = focusedSession();
    if (isContinuation && chat !== null) await focused.readHistory(tools, load, chat);
  }

  return {
    follower,
    focused,

    onEvent(frame: SocketFrame<"event">): void {
      statuses.flush();
      deltas.flush();
      events.add(frame);
      options.onEvent?.(frame);
      if (changesStatus(frame.event, follower.isSelective())) void rereadStatus(frame);
    },

    onTextDelta(frame: SocketFrame<"text_delta">): void {
      statuses.flush();
      events.flush();
      deltas.add(frame);
    },

    onSession({ status }: SocketFrame<"session">): void {
      deltas.flush();
      events.flush();
      focused.noteChange(status.session_id);
      void options.keepStatus(status);
      statuses.add(status);
      if (status.failure?.reason === "copilot_mcp_policy_blocked") options.refreshHarnesses();
      follower.follow(status);
      if (options.isLoading()) options.onStatusDuringLoad(status);
      else if (!findSession(status.session_id)) options.onUnlisted(status.session_id);
    },

    /** The Runtime's store was replaced. */
    resetHistory(): void {
      focused.resetHistory();
      events.drop();
      deltas.drop();
      statuses.drop();
    },

    stop(): void {
      events.drop();
      deltas.drop();
      statuses.drop();
      for (const stop of stopWatching) stop();
      follower.stop();
    },
  };
}

/** Whether the status has to be read again; a selective follower gets it from the Runtime in most cases. */
function changesStatus({ type }: SessionEvent, isSelective: boolean): boolean {
  if (type === "continuation_changed") return true;
  return (
    !isSelective && (type === "permission_request" || type === "question" || type === "question_resolved")
  );
}
