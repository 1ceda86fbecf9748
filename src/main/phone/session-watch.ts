import type { Connection } from "@mivo/shared/bridge/contract";
import { openSocket } from "@mivo/shared/runtime/calling/open-socket";
import { runtimeSocketUrl } from "@mivo/shared/runtime/calling/socket-url";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import {
  type SocketClientMessage,
  SocketClientMessageSchema,
  type SocketFrame,
  type SocketServerMessage,
  SocketServerMessageSchema,
} from "@mivo/shared/runtime/protocol/socket-frames";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { isAtWork, waitsForPerson } from "@mivo/shared/runtime/session-work";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import {
  type ChatProgressSource,
  type HelperActivity,
  pendingToolCalls,
  progressOf,
  type ToolCallEvent,
} from "@mivo/shared/voice/chat-progress";
import type { ProgressItem } from "@mivo/shared/voice/cues";
import { WebSocket } from "ws";
import { reportMainError } from "../process/errors";

const KEPT_EVENTS = 128;

interface RuntimeEventSocket {
  send(frame: SocketClientMessage): void;
  close(): void;
}

/** Tells what happens in the Runtime until either side ends it; who closes it hears no more. */
export function openRuntimeEventSocket(
  { url, token }: Connection,
  onFrame: (frame: Exclude<SocketServerMessage, { type: "error" }>) => void,
  onEnd: () => void,
): RuntimeEventSocket {
  let isOpen = true;
  const end = () => {
    if (!isOpen) return;
    isOpen = false;
    socket.close();
    onEnd();
  };
  const callbacks = {
    onOpen: () => socket.send(JSON.stringify({ type: "auth", token })),
    onMessage(text: string) {
      if (!isOpen) return;
      try {
        const frame = SocketServerMessageSchema.parse(JSON.parse(text));
        if (frame.type === "error") end();
        else onFrame(frame);
      } catch (cause) {
        const error = new Error("Phone call Runtime stream could not be read", { cause });
        reportMainError(error, { site: "main.voice.phone-runtime-stream" });
        end();
      }
    },
    onUnreachable: end,
    onClose: end,
  };
  const socket = openSocket(runtimeSocketUrl(url), callbacks, WebSocket);
  return {
    send: (frame) => socket.send(JSON.stringify(SocketClientMessageSchema.parse(frame))),
    close() {
      isOpen = false;
      socket.close();
    },
  };
}

interface Helper {
  readonly status: SessionStatus;
  readonly lastCall?: ToolCallEvent;
}

interface LiveText {
  readonly messageId: string;
  readonly text: string;
}

export interface SessionWatch {
  readonly source: ChatProgressSource;
  readonly status: () => SessionStatus;
  readonly activity: () => HelperActivity;
  readonly progress: () => readonly ProgressItem[];
  readonly close: () => void;
}

/** Follows a session and the helpers that it starts, from the event after the given one. */
export function watchSessionStream(
  connection: Connection,
  initial: SessionStatus,
  afterSeq: number,
  onEnd: () => void,
): SessionWatch {
  const { session_id } = initial;
  const events = createExternalStore<readonly SessionEvent[]>([]);
  const text = createExternalStore<LiveText | null>(null);
  const status = createExternalStore(initial);
  const helpers = createExternalStore<ReadonlyMap<string, Helper>>(new Map());
  let lastSeq = afterSeq;
  let nextPiece = 0;

  const setHelper = (id: string, helper: Helper) =>
    helpers.set(new Map(helpers.getSnapshot()).set(id, helper));

  function takeStatus(next: SessionStatus) {
    if (next.session_id === session_id) return status.set(next);
    const known = helpers.getSnapshot();
    const { parent_session_id: parent } = next;
    if (parent !== session_id && !known.has(parent ?? "")) return;
    const helper = known.get(next.session_id);
    setHelper(next.session_id, { ...helper, status: next });
    if (!helper) socket.send({ type: "subscribe", session_id: next.session_id, after_seq: 0 });
  }

  function takeEvent({ session_id: from, event }: SocketFrame<"event">): void {
    const helper = helpers.getSnapshot().get(from);
    if (helper && event.type === "tool_call") setHelper(from, { ...helper, lastCall: event });
    if (from !== session_id || event.seq <= lastSeq) return;
    lastSeq = event.seq;
    events.set([...events.getSnapshot(), event].slice(-KEPT_EVENTS));
    if (event.type === "text" || event.type === "done" || event.type === "interrupted") text.set(null);
  }

  function takePiece({ session_id: from, message_id: messageId, index, delta }: SocketFrame<"text_delta">) {
    if (from !== session_id) return;
    const current = text.getSnapshot();
    const goesOn = current?.messageId === messageId && index === nextPiece;
    // The Runtime tells the whole text again where a client fell behind.
    if (index !== 0 && !goesOn) return;
    nextPiece = index + 1;
    text.set({ messageId, text: index === 0 ? delta : (current?.text ?? "") + delta });
  }

  const socket = openRuntimeEventSocket(
    connection,
    (frame) => {
      switch (frame.type) {
        case "ready":
          socket.send({ type: "subscribe", session_id, after_seq: afterSeq });
          socket.send({ type: "subscribe_sessions" });
          break;
        case "session":
          takeStatus(frame.status);
          break;
        case "event":
          takeEvent(frame);
          break;
        case "text_delta":
          takePiece(frame);
          break;
      }
    },
    onEnd,
  );

  const workingHelpers = () =>
    [...helpers.getSnapshot()].filter(
      ([, helper]) => isAtWork(helper.status.state) && !waitsForPerson(helper.status),
    );

  return {
    source: {
      events: events.getSnapshot,
      text: text.getSnapshot,
      status: status.getSnapshot,
      subscribeEvents: events.subscribe,
      subscribeText: text.subscribe,
      subscribeStatus: status.subscribe,
      subscribeSessions: helpers.subscribe,
    },
    status: status.getSnapshot,
    activity: () => ({
      working: workingHelpers().length > 0,
      approval: [...helpers.getSnapshot().values()].some((helper) => waitsForPerson(helper.status)),
    }),
    progress() {
      const working = workingHelpers().map(([sessionId, { status: own, lastCall }]) => ({
        sessionId,
        harness: own.harness,
        call: lastCall,
      }));
      const { state, harness } = status.getSnapshot();
      const pending = isAtWork(state) ? pendingToolCalls(events.getSnapshot()) : [];
      return progressOf(working, { sessionId: session_id, harness, pending });
    },
    close: socket.close,
  };
}
