import type { ConnectionResult } from "@mivo/shared/bridge/contract";
import { installHandledReporter } from "@mivo/shared/report/handled";
import type { SocketCallbacks } from "@mivo/shared/runtime/calling/open-socket";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createEventSocketClient } from "./event-socket";

const connection = { url: "http://127.0.0.1:4123", token: "t" };
const session_id = `ses_${newUuidV7()}`;

let sockets: (SocketCallbacks & { readonly sent: { type: string }[]; readonly url: string })[] = [];
let answers: (ConnectionResult | Error)[] = [];
let told: unknown[] = [];
let sites: string[] = [];
let client: ReturnType<typeof createEventSocketClient>;

beforeEach(() => {
  vi.useFakeTimers();
  [sockets, answers, told, sites] = [[], [], [], []];
  installHandledReporter((_error, { site }) => sites.push(site));
  const tell = (value: unknown) => void told.push(value);
  client = createEventSocketClient({
    open(url, callbacks) {
      const sent: { type: string }[] = [];
      sockets.push({ ...callbacks, url, sent });
      return { send: (text) => sent.push(JSON.parse(text)), close() {} };
    },
    schedule(callback, ms) {
      const timer = setTimeout(callback, ms);
      return () => clearTimeout(timer);
    },
    async reconnect() {
      const answer = answers.shift() ?? connection;
      if (answer instanceof Error) throw answer;
      return answer;
    },
    handlers: {
      onConnection: (result) => tell("url" in result ? "connection" : result.error),
      onEvent: ({ seq }) => tell(seq),
      onTextDelta: ({ delta }) => tell(delta),
      onSession: () => {},
      onRecordChanged: tell,
    },
  });
  client.start(connection);
});
afterEach(() => {
  client.stop();
  installHandledReporter(() => {});
  vi.useRealTimers();
});

const last = () => sockets.at(-1);
const receive = (frame: object) => last()?.onMessage(JSON.stringify(frame));
const event = (seq: number, own = seq, type = "text") =>
  receive({
    type: "event",
    session_id,
    seq,
    event: { type, seq: own, at: 1, payload: { text: "Hi" } },
  });

it("takes each event once, and goes on after an outage where it was", async () => {
  last()?.onOpen();
  client.watch(session_id);
  event(1);
  expect(last()?.sent).toEqual([{ type: "auth", token: "t" }]);
  receive({ type: "ready" });
  receive({ type: "ready" });
  expect(last()?.sent.slice(1)).toEqual([
    { type: "subscribe_sessions" },
    { type: "subscribe_records" },
    { type: "subscribe", session_id, after_seq: 0 },
  ]);
  event(5);
  event(5);
  event(4);
  event(7, 6);
  event(6, 6, "a_later_invention");
  event(6);
  const text = { type: "text_delta", message_id: `txt_${newUuidV7()}`, index: 0 };
  receive({ ...text, session_id, delta: "Hel" });
  receive({ ...text, session_id: `ses_${newUuidV7()}`, delta: "no" });
  expect(told).toEqual([5, 6, "Hel"]);
  expect(sites).toEqual([]);
  receive({ type: "ready", extra: true });
  expect(sites).toEqual(["runtime.socket-frame"]);

  const dead = last();
  dead?.onClose();
  dead?.onUnreachable();
  await vi.advanceTimersByTimeAsync(1000);
  dead?.onMessage('{"type":"ready"}');
  receive({ type: "ready" });
  expect(sockets).toHaveLength(2);
  expect(last()?.sent).toContainEqual({ type: "subscribe", session_id, after_seq: 6 });
  expect(told.slice(3)).toEqual(["connection", "connection"]);
});

it("asks for a connection before each try, and tries less and less often", async () => {
  const at = (port: number) => ({ url: `http://127.0.0.1:${port}`, token: "t" });
  const failure = new Error("no bridge");
  answers = [failure, failure, at(5000), at(5001)];
  for (const ms of [1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]) {
    last()?.onUnreachable();
    await vi.advanceTimersByTimeAsync(ms - 1);
    const before = sockets.length;
    await vi.advanceTimersByTimeAsync(1);
    expect(sockets).toHaveLength(before + 1);
  }
  // A first failure may be one of a Runtime that is about to be started again.
  expect(told).toEqual(["The Runtime connection failed", ...Array(5).fill("connection")]);
  const ports = sockets.slice(0, 5).map(({ url }) => new URL(url).port);
  expect(ports).toEqual(["4123", "4123", "4123", "5000", "5001"]);
  receive({ type: "ready" });
  last()?.onClose();
  await vi.advanceTimersByTimeAsync(1000);
  expect(sockets).toHaveLength(9);
});
