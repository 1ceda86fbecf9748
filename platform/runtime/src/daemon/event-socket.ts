import type { IncomingMessage, Server } from "node:http";
import type { Duplex } from "node:stream";
import type { RuntimeErrorCode } from "@mivo/shared/runtime/protocol/error-codes";
import {
  SocketAuthSchema,
  SocketClientMessageSchema,
  type SocketServerMessage,
} from "@mivo/shared/runtime/protocol/socket-frames";
import { parseJson } from "@mivo/shared/values/json";
import { type RawData, type WebSocket, WebSocketServer } from "ws";
import type { Notice, RuntimeContext } from "../context";
import { isFromHere, pathOf, type Tokens } from "../runtime/access";
import { isToldOutside } from "../tools/records";

const AUTHENTICATION_MS = 10_000;
/** A client that reads more slowly than this many unsent bytes gets its events from the store, page by page. */
const MAX_UNSENT_BYTES = 4 * 1024 * 1024;
const EVENTS_PER_PAGE = 500;
const MAX_FRAME_BYTES = 64 * 1024;

type TextPiece = Extract<Notice, { type: "text_delta" }>;

/** How far a client has been told of one session. */
interface Subscription {
  sentSeq: number;
  /** False while older events are still being sent; new ones then wait in the store for their turn. */
  live: boolean;
  /** The text that the client was told of last, with the number of its next piece. */
  text: { readonly message_id: string; next: number } | null;
}

/** Serves `/ws`: what happens in sessions and to records, as it happens and from any earlier event on. */
export function serveEventSocket(server: Server, context: RuntimeContext, tokens: Tokens): { close(): void } {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES });
  server.on("upgrade", (request: IncomingMessage, connection, head) => {
    if (pathOf(request) !== "/ws" || !isFromHere(request)) {
      connection.on("error", () => {}).end("HTTP/1.1 403 Forbidden\r\n\r\n");
      return;
    }
    sockets.handleUpgrade(request, connection, head, (socket) =>
      serveClient(socket, connection, context, tokens),
    );
  });
  return {
    close() {
      for (const socket of sockets.clients) socket.terminate();
      sockets.close();
    },
  };
}

function serveClient(socket: WebSocket, connection: Duplex, context: RuntimeContext, tokens: Tokens): void {
  const subscriptions = new Map<string, Subscription>();
  let allSessions = false;
  let allRecords = false;
  let stopListening: (() => void) | null = null;
  let gathered: TextPiece | null = null;

  const send = (frame: SocketServerMessage, sent?: () => void) => socket.send(JSON.stringify(frame), sent);
  const refuse = (code: RuntimeErrorCode, message: string) => send({ type: "error", code, message });
  const isBehind = () => socket.bufferedAmount > MAX_UNSENT_BYTES;

  /** Sends the events that the client lacks, a page at a time, as fast as it takes them. */
  function catchUp(session_id: string, subscription: Subscription): void {
    subscription.live = false;
    if (socket.readyState !== socket.OPEN || subscriptions.get(session_id) !== subscription) return;
    const events = context.sessions.eventsAfter(session_id, subscription.sentSeq, EVENTS_PER_PAGE);
    const last = events.at(-1);
    if (!last) {
      subscription.live = true;
      sendUnfinishedText(session_id, subscription);
      return;
    }
    const next = () => setImmediate(catchUp, session_id, subscription);
    // One write for the whole page.
    connection.cork();
    for (const event of events) {
      send({ type: "event", session_id, seq: event.seq, event }, event === last ? next : undefined);
    }
    connection.uncork();
    subscription.sentSeq = last.seq;
  }

  function sendEvent({ session_id, event }: Extract<Notice, { type: "event" }>): void {
    const subscription = subscriptions.get(session_id);
    if (!subscription?.live || event.seq <= subscription.sentSeq) return;
    if (isBehind()) {
      catchUp(session_id, subscription);
    } else {
      subscription.sentSeq = event.seq;
      send({ type: "event", session_id, seq: event.seq, event });
    }
  }

  /** Tells the text so far as one piece, to a client that does not have its beginning. */
  function sendUnfinishedText(session_id: string, subscription: Subscription): void {
    const unfinished = context.sessions.unfinishedText(session_id);
    if (!unfinished) return;
    const { message_id, text } = unfinished;
    // The pieces that wait to be sent are in it.
    if (gathered?.session_id === session_id) gathered = null;
    subscription.text = { message_id, next: 1 };
    send({ type: "text_delta", session_id, message_id, index: 0, delta: text });
  }

  /** Pieces that come at once are sent as one: an AI app may write thousands of them in a second. */
  function gatherPiece(piece: TextPiece): void {
    if (gathered?.session_id === piece.session_id && gathered.message_id === piece.message_id) {
      gathered = { ...piece, delta: gathered.delta + piece.delta };
      return;
    }
    sendGathered();
    gathered = piece;
    setImmediate(sendGathered);
  }

  function sendGathered(): void {
    const piece = gathered;
    gathered = null;
    if (piece && socket.readyState === socket.OPEN) sendPiece(piece);
  }

  function sendPiece({ session_id, message_id, delta }: TextPiece): void {
    const subscription = subscriptions.get(session_id);
    if (!subscription?.live) return;
    if (isBehind()) {
      // The whole text follows as an event; until then the client can do without its pieces.
      subscription.text = null;
    } else if (subscription.text?.message_id === message_id) {
      send({ type: "text_delta", session_id, message_id, index: subscription.text.next++, delta });
    } else if (context.sessions.unfinishedText(session_id)?.message_id === message_id) {
      sendUnfinishedText(session_id, subscription);
    }
  }

  function follow(notice: Notice): void {
    if (notice.type !== "text_delta") sendGathered();
    switch (notice.type) {
      case "event":
        sendEvent(notice);
        break;
      case "text_delta":
        gatherPiece(notice);
        break;
      case "session":
        if (allSessions && !context.ownership.isOthers(notice.status.session_id)) send(notice);
        break;
      case "record":
        if (allRecords && isToldOutside(context, notice)) send(notice);
        break;
      case "account":
        // What it follows is another person's. The next connection begins with what is this one's.
        if (notice.isAnother) socket.close(1012, "account");
        break;
      case "tools":
        break;
    }
  }

  function subscribe(session_id: string, sentSeq: number): void {
    if (!context.sessions.status(session_id) || context.ownership.isOthers(session_id)) {
      refuse("session_not_found", "The session does not exist");
      return;
    }
    const subscription: Subscription = { sentSeq, live: false, text: null };
    subscriptions.set(session_id, subscription);
    catchUp(session_id, subscription);
  }

  function takeFrame(data: unknown): void {
    const frame = SocketClientMessageSchema.safeParse(data).data;
    switch (frame?.type) {
      case "subscribe":
        subscribe(frame.session_id, frame.after_seq);
        break;
      case "unsubscribe":
        subscriptions.delete(frame.session_id);
        break;
      case "subscribe_sessions":
        allSessions = true;
        break;
      case "subscribe_records":
        allRecords = true;
        break;
      case undefined:
        refuse("invalid_params", "The frame is none that the event socket knows");
    }
  }

  function authenticate(data: unknown): void {
    const frame = SocketAuthSchema.safeParse(data);
    const caller = frame.success ? tokens.callerOf(frame.data.token) : null;
    // Coworkers have their tools; what happens in other sessions is none of their business.
    if (caller?.session !== null) {
      refuse("unauthorized", "The token is not valid");
      socket.close(4401, "unauthorized");
      return;
    }
    clearTimeout(deadline);
    stopListening = context.notices.subscribe(follow);
    send({ type: "ready" });
  }

  const deadline = setTimeout(() => socket.close(4401, "unauthorized"), AUTHENTICATION_MS);
  socket.on("message", (data: RawData) => {
    const frame = parseJson(String(data));
    if (stopListening) takeFrame(frame);
    else authenticate(frame);
  });
  // The close that follows an error does all the clearing up.
  socket.on("error", () => {});
  socket.on("close", () => {
    clearTimeout(deadline);
    stopListening?.();
    subscriptions.clear();
  });
}
