import { type ClientRequest, request } from "node:http";
import {
  passedHeaders,
  RELAY_CLOSE_CODES,
  type RelayFrame,
  RelayFrameSchema,
  type RuntimeFrame,
} from "@mivo/shared/relay/frames";
import type { RelayState } from "@mivo/shared/relay/presence";
import { createBackoff } from "@mivo/shared/values/backoff";
import { parseJson } from "@mivo/shared/values/json";
import { WebSocket } from "ws";
import type { RuntimeContext } from "../context";
import { errorText } from "../runtime/log";
import { secretsOpen } from "../secrets/secret-files";
import { hasRelaySignIn, leaveRelay, relaySignIn } from "./relay";

const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 60_000;
const HANDSHAKE_MS = 10_000;
/** A connection that went away without a word, as during sleep, is noticed within twice this time. */
const BEAT_MS = 30_000;
/** How long somebody who changed the sign-in waits to hear how it went. */
const SETTLE_MS = 1500;

interface Endpoint {
  readonly origin: string;
  readonly token: string;
}

export interface RelayLink {
  state(): RelayState;
  /** Follows the person's sign-in at the relay, which has changed. Answers soon, connected or not. */
  renew(): Promise<RelayState>;
  stop(): void;
}

/**
 * Keeps this Runtime connected to the relay while it is signed in there, and answers the calls that come from there: those
 * of the account that is used on this computer, and of no other. Whose that is counts only as it was told since this Runtime
 * began: a coworker can write into the store.
 */
export function createRelayLink(
  { directory, log, notices }: Pick<RuntimeContext, "directory" | "log" | "notices">,
  url: string | null,
  runtime: () => Endpoint,
): RelayLink {
  const backoff = createBackoff(FIRST_RETRY_MS, LONGEST_RETRY_MS);
  let state: RelayState = "stopped";
  let disconnect = () => {};
  let settle = () => {};
  /** Whose calls may come over the connection; null until it is told. */
  let userId: string | undefined | null = null;

  /** Signs out of the relay, which would lead somebody else to what is here. */
  function leave(): void {
    disconnect();
    enter("logged_out");
    leaveRelay(directory, url).catch((error) =>
      log("error", "The relay's sign-in cannot be removed", { error: errorText(error) }),
    );
  }

  const stopListening = notices.subscribe((notice) => {
    if (notice.type !== "account") return;
    const before = userId;
    userId = notice.account?.user_id;
    if (userId === before) return;
    if (userId === undefined && before !== null) leave();
    else void renew();
  });

  function enter(next: RelayState): void {
    if (next !== state) log("info", "The connection to the relay has changed", { state: next });
    state = next;
    if (next !== "connecting") settle();
  }

  function connect(): void {
    try {
      open();
    } catch (error) {
      log("error", "The relay's settings cannot be used", { error: errorText(error) });
      enter("stopped");
    }
  }

  /** Connects after a while, unless somebody wants to be disconnected before. */
  function tryLater(): void {
    enter("backoff");
    let isWanted = true;
    const retry = setTimeout(async () => {
      // The person may have unlocked the keychain.
      await secretsOpen(directory);
      if (isWanted) connect();
    }, backoff.next());
    disconnect = () => {
      isWanted = false;
      clearTimeout(retry);
    };
  }

  function open(): void {
    const signIn = relaySignIn(directory);
    if (url === null || signIn === null || !userId) {
      const isLocked = url !== null && userId && hasRelaySignIn(directory);
      if (userId === null) enter("stopped");
      else if (isLocked) tryLater();
      else enter(url === null ? "disabled" : "logged_out");
      return;
    }
    if (state !== "backoff") enter("connecting");

    const socket = new WebSocket(url, {
      headers: { authorization: `Bearer ${signIn}` },
      handshakeTimeout: HANDSHAKE_MS,
    });
    const calls = answerCalls(socket, runtime);
    let isAlive = true;
    const beat = setInterval(() => {
      if (!isAlive) return socket.terminate();
      isAlive = false;
      if (socket.readyState === WebSocket.OPEN) socket.ping();
    }, BEAT_MS);
    let isCurrent = true;
    disconnect = () => {
      isCurrent = false;
      socket.terminate();
    };

    socket.on("pong", () => {
      isAlive = true;
    });
    socket.on("message", (data) => {
      const frame = RelayFrameSchema.safeParse(parseJson(String(data))).data;
      if (!frame || !isCurrent) return;
      if (frame.type !== "ready") return state === "online" ? calls.take(frame) : undefined;
      if (frame.user_id !== userId) return leave();
      backoff.reset();
      enter("online");
    });
    // The reason is told by what follows, the end of the connection.
    socket.on("error", () => {});
    socket.on("close", (code) => {
      clearInterval(beat);
      calls.end();
      if (!isCurrent) return;
      if (code === RELAY_CLOSE_CODES.login_required) return enter("login_required");
      if (code === RELAY_CLOSE_CODES.replaced) return enter("replaced");
      tryLater();
    });
  }

  async function renew(): Promise<RelayState> {
    disconnect();
    backoff.reset();
    state = "stopped";
    const settled = new Promise<void>((resolve) => {
      const patience = setTimeout(resolve, SETTLE_MS);
      settle = () => {
        clearTimeout(patience);
        resolve();
      };
    });
    let isWanted = true;
    disconnect = () => {
      isWanted = false;
    };
    void secretsOpen(directory).then(() => isWanted && connect());
    await settled;
    return state;
  }

  return {
    state: () => state,
    renew,
    stop() {
      stopListening();
      disconnect();
      settle();
    },
  };
}

/** Passes calls on to this Runtime's own server, and the answers back as they come. */
function answerCalls(socket: WebSocket, runtime: () => Endpoint) {
  const running = new Map<number, ClientRequest>();
  const send = (frame: RuntimeFrame) => {
    if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(frame));
  };

  function start({ id, method, path, headers, body }: Extract<RelayFrame, { type: "request" }>) {
    const { origin, token } = runtime();
    const end = (complete: boolean) => {
      if (running.delete(id)) send({ type: "end", id, complete });
    };
    const call = request(origin + (path ?? "/mcp"), {
      method,
      headers: { ...passedHeaders(headers), authorization: `Bearer ${token}` },
    });
    running.set(id, call);
    call.on("response", (answer) => {
      send({ type: "head", id, status: answer.statusCode ?? 502, headers: passedHeaders(answer.headers) });
      answer.setEncoding("utf8");
      answer.on("data", (text: string) => send({ type: "text", id, text }));
      answer.on("close", () => end(answer.complete));
      answer.on("error", () => {});
    });
    call.on("error", () => end(false));
    call.end(body);
  }

  function abort(id: number): void {
    const call = running.get(id);
    running.delete(id);
    call?.destroy();
  }
  return {
    take(frame: Exclude<RelayFrame, { type: "ready" }>) {
      if (frame.type === "request") start(frame);
      else abort(frame.id);
    },
    end: () => [...running.keys()].forEach(abort),
  };
}
