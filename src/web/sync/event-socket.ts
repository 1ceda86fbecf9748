import type { Connection, ConnectionResult } from "@mivo/shared/bridge/contract";
import type { StreamState } from "@mivo/shared/report/breadcrumbs";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { SocketCallbacks, SocketHandle } from "@mivo/shared/runtime/calling/open-socket";
import { endHiddenWait } from "@mivo/shared/runtime/calling/power-epoch";
import { runtimeSocketUrl } from "@mivo/shared/runtime/calling/socket-url";
import { hasMcpSession } from "@mivo/shared/runtime/calling/tools-session";
import { noteSkippedEvent } from "@mivo/shared/runtime/protocol/event-list";
import { SessionEventSchema } from "@mivo/shared/runtime/protocol/events";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import {
  type RecordChange,
  SocketAuthSchema,
  type SocketClientMessage,
  SocketClientMessageSchema,
  type SocketFrame,
  type SocketServerMessage,
  SocketServerMessageSchema,
} from "@mivo/shared/runtime/protocol/socket-frames";
import { createBackoff } from "@mivo/shared/values/backoff";
import type { Schedule } from "@mivo/shared/values/schedule";
import { z } from "zod";
import { isConnection } from "../device/connection";

const FIRST_RETRY_MS = 1000;
const MAX_RETRY_MS = 30_000;

interface EventSocketHandlers {
  readonly onStreamState?: (state: StreamState) => void;
  /** A connection to adopt, or why there is none. After an outage it is the one that is ready again. */
  readonly onConnection: (result: ConnectionResult) => void;
  readonly onEvent: (frame: SocketFrame<"event">) => void;
  readonly onTextDelta: (frame: SocketFrame<"text_delta">) => void;
  readonly onSession: (frame: SocketFrame<"session">) => void;
  readonly onRecordChanged: (change: RecordChange) => void;
  readonly onDiscoveryDelay?: (delayed: boolean) => void;
}

interface EventSocketParts {
  readonly open: (url: string, callbacks: SocketCallbacks) => SocketHandle;
  readonly schedule: Schedule;
  /** Asks the main process for a fresh connection. */
  readonly reconnect: () => Promise<ConnectionResult>;
  readonly handlers: EventSocketHandlers;
}

/** The tools' connection beside the socket: both end when the Runtime no longer knows its session. */
export interface ToolsChannel {
  lose(): void;
}

interface ToolsStream {
  channel: ToolsChannel | null;
  isLost: boolean;
}

export type EventSocketClient = ReturnType<typeof createEventSocketClient>;

/** Follows what happens in the Runtime, over one socket at a time, and takes it up again after every outage. */
export function createEventSocketClient({ open, schedule, reconnect, handlers }: EventSocketParts) {
  let connection: Pick<Connection, "url" | "token"> | null = null;
  let socket: SocketHandle | null = null;
  /** Whoever waits keeps the number; news for an older one comes too late. */
  let socketGeneration = 0;
  let retryGeneration = 0;
  let isReady = false;
  let isReconnecting = false;
  let endsOutage = false;
  /** How often in a row there was no connection to be had. */
  let failures = 0;
  const backoff = createBackoff(FIRST_RETRY_MS, MAX_RETRY_MS);
  let cancelRetry = () => {};
  /** The sessions that are followed, in the order in which that began. */
  const watched = new Set<string>();
  /** The last event of each session that was handed on. */
  const delivered = new Map<string, number>();
  let toolsStream: ToolsStream | null = null;
  let readyWaiters: (() => void)[] = [];

  const send = (message: SocketClientMessage) => {
    if (isReady) socket?.send(JSON.stringify(SocketClientMessageSchema.parse(message)));
  };
  const subscribe = (session_id: string) =>
    send({ type: "subscribe", session_id, after_seq: delivered.get(session_id) ?? 0 });

  function openSocket({ url, token }: Pick<Connection, "url" | "token">) {
    const generation = ++socketGeneration;
    const ifCurrent =
      <Args extends unknown[]>(action: (...args: Args) => void) =>
      (...args: Args) => {
        if (generation === socketGeneration) action(...args);
      };
    isReady = false;
    socket = open(`${runtimeSocketUrl(url)}?discovery_delay=1`, {
      onOpen: ifCurrent(() => socket?.send(JSON.stringify(SocketAuthSchema.parse({ type: "auth", token })))),
      onMessage: ifCurrent(receive),
      onUnreachable: ifCurrent(() => void tearDown()),
      onClose: ifCurrent(() => {
        socket = null;
        void tearDown();
      }),
    });
  }

  function receive(text: string) {
    const frame = readFrame(text);
    if (frame?.type === "error") {
      if (frame.code === "runtime_unreachable") void tearDown();
    } else if (frame?.type === "ready") becomeReady();
    else if (frame && isReady) handOn(frame);
  }

  function becomeReady() {
    if (isReady) return;
    isReady = true;
    backoff.reset();
    isReconnecting = false;
    const wasOutage = endsOutage;
    endsOutage = false;
    send({ type: "subscribe_sessions" });
    send({ type: "subscribe_records" });
    for (const id of watched) subscribe(id);
    handlers.onStreamState?.("ready");
    releaseWaiters();
    if (!wasOutage || connection === null) return;
    handlers.onConnection(connection);
    endHiddenWait();
  }

  function handOn(frame: Exclude<SocketServerMessage, { type: "ready" | "error" }>) {
    switch (frame.type) {
      case "event": {
        const { session_id: id, seq, event } = frame;
        if (seq !== event.seq || seq <= (delivered.get(id) ?? 0)) return;
        delivered.set(id, seq);
        return handlers.onEvent(frame);
      }
      case "text_delta":
        return watched.has(frame.session_id) ? handlers.onTextDelta(frame) : undefined;
      case "session":
        return handlers.onSession(frame);
      case "record": {
        const { collection, id, version } = frame;
        return handlers.onRecordChanged({ collection, id, version });
      }
      case "discovery_delay":
        return handlers.onDiscoveryDelay?.(frame.reason === "memory_pressure");
    }
  }

  function releaseWaiters() {
    const waiters = readyWaiters;
    readyWaiters = [];
    for (const release of waiters) release();
  }

  function dropSocket() {
    isReady = false;
    socketGeneration += 1;
    const dropped = socket;
    socket = null;
    dropped?.close();
  }

  /** `isQuiet`: nobody is told of the new connection, because the tools' connection is being replaced anyway. */
  async function tearDown(isQuiet = false) {
    if (isReconnecting) return;
    isReconnecting = true;
    endsOutage = true;
    dropSocket();
    const generation = ++retryGeneration;
    handlers.onStreamState?.("reconnecting");
    // Asked before every try: a Runtime that died once more has another address by now.
    const result = await askForConnection(generation);
    if (generation !== retryGeneration) return;
    if (isConnection(result)) connection = result;
    failures = isConnection(result) ? 0 : failures + 1;
    // A Runtime that died while it started is started again; the person, who may be writing, need not hear of that.
    if (isConnection(result) ? !isQuiet : failures > 1) handlers.onConnection(result);
    if (generation !== retryGeneration) return;
    cancelRetry = schedule(() => {
      if (generation !== retryGeneration || connection === null) return;
      isReconnecting = false;
      openSocket(connection);
    }, backoff.next());
  }

  async function askForConnection(generation: number): Promise<ConnectionResult> {
    try {
      return await reconnect();
    } catch (error) {
      if (generation === retryGeneration) reportHandledError(error, { site: "runtime.socket-reconnect" });
      return { error: "The Runtime connection failed" };
    }
  }

  function stop() {
    toolsStream = null;
    retryGeneration += 1;
    cancelRetry();
    dropSocket();
    isReconnecting = false;
    releaseWaiters();
  }

  return {
    start(next: Connection) {
      connection = next;
      handlers.onStreamState?.("opening");
      openSocket(next);
    },
    stop,
    /** Follows a session from the last event that is known of it; those up to `afterSeq` are. */
    watch(id: string, afterSeq = 0) {
      if (watched.has(id) || !SessionIdSchema.safeParse(id).success) return;
      if (afterSeq > (delivered.get(id) ?? 0)) delivered.set(id, afterSeq);
      watched.add(id);
      subscribe(id);
    },
    unwatch(id: string) {
      if (watched.delete(id)) send({ type: "unsubscribe", session_id: id });
    },
    /** Forgets all sessions: the Runtime's store is another one, whose events begin at 1 again. */
    resetHistory() {
      for (const session_id of watched) send({ type: "unsubscribe", session_id });
      watched.clear();
      delivered.clear();
    },
    /** For the transport of a new tools' connection: tells when the Runtime no longer knows its session. */
    streamOptions() {
      const stream: ToolsStream = { channel: null, isLost: false };
      toolsStream = stream;
      return {
        async fetch(url: string | URL, init?: RequestInit): Promise<Response> {
          const response = await fetch(url, init);
          const isLost = response.status === 404 && hasMcpSession(init) && new URL(url).pathname === "/mcp";
          if (isLost && stream === toolsStream && !stream.isLost) {
            stream.isLost = true;
            void tearDown(true);
            stream.channel?.lose();
          }
          return response;
        },
      };
    },
    /** Binds the latest tools' connection; done once the socket is ready, too. */
    async attach(channel: ToolsChannel): Promise<void> {
      if (toolsStream !== null) toolsStream.channel = channel;
      if (toolsStream?.isLost) channel.lose();
      else if (!isReady) await new Promise<void>((resolve) => readyWaiters.push(resolve));
    },
  };
}

const EventFrameSchema = z.object({ type: z.literal("event"), event: z.unknown() });

/** The frame, or null for one that this version cannot read. */
function readFrame(text: string): SocketServerMessage | null {
  try {
    const value: unknown = JSON.parse(text);
    const frame = SocketServerMessageSchema.safeParse(value);
    if (frame.success) return frame.data;
    const event = EventFrameSchema.safeParse(value).data?.event;
    // Newer Runtimes may have events that this version does not know.
    if (event !== undefined && !SessionEventSchema.safeParse(event).success) noteSkippedEvent(event);
    else reportHandledError(frame.error, { site: "runtime.socket-frame" });
  } catch (error) {
    reportHandledError(error, { site: "runtime.socket-frame" });
  }
  return null;
}
