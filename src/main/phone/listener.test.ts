import { spawn } from "node:child_process";
import { mkdtemp, rm } from "node:fs/promises";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { PhoneConversation } from "./conversation";
import {
  type AdmittedCall,
  type CallRefusal,
  listenForPhoneCalls,
  type PhoneCallHandlers,
  type PhoneCallListener,
} from "./listener";

/** Answers an offer with what it was told since. */
const ENGINE = `
const told = [];
require("readline").createInterface({ input: process.stdin }).on("line", (line) => {
  const { id, type, candidate } = JSON.parse(line);
  const write = (type, fields) => process.stdout.write(JSON.stringify({ version: 2, id, type, ...fields }) + "\\n");
  told.push(candidate ? candidate.split(" ")[0] : type);
  if (candidate?.includes("last")) write("webrtc_answer", { sdp: "v=0\\ns=" + told.join() + "\\n" });
}).on("close", () => process.exit());`;

const conversation = {
  connected: vi.fn(),
  microphone: vi.fn(),
  turnDiagnostics: (message) => message,
  finish: vi.fn(async () => {}),
  stop: vi.fn(async () => {}),
} satisfies PhoneConversation;

const CALL: AdmittedCall = { executable: "engine", start: () => conversation };
const admit = vi.fn<PhoneCallHandlers["admit"]>();
const setup = vi.fn<PhoneCallHandlers["setup"]>();

let folder: string;
let listener: PhoneCallListener;
beforeEach(async () => {
  vi.clearAllMocks();
  admit.mockImplementation(async (_open, _signal, isBusy) => (isBusy ? "busy" : CALL));
  folder = await mkdtemp(join(tmpdir(), "mivo-phone-"));
  listener = await listenForPhoneCalls(folder, {
    launch: () => spawn(process.execPath, ["-e", ENGINE]),
    watchReadiness: (push) => push({ desktop_running: true, dictation_ready: true, voice_ready: false }),
    admit,
    setup,
  });
});
afterEach(async () => {
  await listener.stop();
  await rm(folder, { recursive: true, force: true });
});

type Line = { readonly type?: string } & Readonly<Record<string, unknown>>;

/** The Runtime's end of a connection. */
function dial(...lines: readonly (object | string)[]) {
  const socket = connect(listener.address.path);
  let text = "";
  socket.setEncoding("utf8").on("data", (part) => {
    text += part;
  });
  socket.on("error", () => {});
  const closed = new Promise<void>((resolve) => socket.on("close", () => resolve()));
  const send = (line: object | string) =>
    socket.write(`${typeof line === "string" ? line : JSON.stringify(line)}\n`);
  for (const line of lines) send(line);
  const heard = (): readonly Line[] =>
    text
      .split("\n")
      .filter(Boolean)
      .map((line) => JSON.parse(line));
  return { send, heard, closed, hangUp: () => socket.destroy() };
}

const uuid = "11111111-1111-4111-8111-111111111111";
const chat_id = "ses_01890a5d-ac96-774b-bcce-b302099a8057";
const secret = () => ({ secret: listener.address.secret });
const WRONG = { secret: "0".repeat(64) };
const later = () => Date.now() + 60_000;

const open = (changes: object = {}) => ({
  type: "phone_call_open",
  call_id: uuid,
  chat_id,
  mode: "brainstorm",
  ...secret(),
  ice_servers: [{ urls: ["turn:127.0.0.1:3478?transport=udp"], username: "me", credential: "key" }],
  ice_transport_policy: "relay",
  credential_expires_at: later(),
  expires_at: later(),
  ...changes,
});
const OFFER = { type: "offer", sdp: "v=0\n" };
const ice = (name: string) => ({
  type: "ice",
  sdp_mid: "0",
  sdp_mline_index: 0,
  candidate: name && `candidate:${name} 1 udp 1 127.0.0.1 5000 typ relay`,
});
const END = { type: "end" };
const ACK = { type: "ack" };

it.each<[string, () => readonly (object | string)[], readonly object[]]>([
  ["a call of somebody else", () => [open(WRONG)], [END]],
  ["somebody else who watches", () => [{ type: "phone_call_watch", ...WRONG }], []],
  ["a call that is over", () => [open({ credential_expires_at: 1 })], [END]],
  ["what is no JSON", () => ["hello"], [END]],
  ["a line without end", () => ["x".repeat(65_536)], [END]],
  ["a way before the offer", () => [open(), ice("a")], [END]],
  ["a second offer", () => [open(), OFFER, OFFER], [ACK, END]],
  [
    "more signals than a call needs",
    () => [open(), OFFER, ...Array(256).fill(ice(""))],
    [...Array(256).fill(ACK), END],
  ],
  ["a conversation that is to be finished", () => [open(), { type: "finish" }], [END]],
  ["a call that hangs up", () => [open(), END], [ACK, END]],
])("ends the connection for %s", async (_name, lines, expected) => {
  const line = dial(...lines());
  await line.closed;
  expect(line.heard().filter(({ type }) => type !== "ready")).toEqual(expected);
});

it("keeps what comes before a call is admitted, in its order", async () => {
  let letIn = (_call: AdmittedCall | CallRefusal | null) => {};
  admit.mockReturnValue(
    new Promise((resolve) => {
      letIn = resolve;
    }),
  );
  const line = dial(open(), OFFER, ice("a"), ice(""), ice("last"));
  await vi.waitFor(() => expect(line.heard()).toEqual([ACK, ACK, ACK, ACK]));
  letIn(CALL);
  await vi.waitFor(() =>
    expect(line.heard().slice(4)).toEqual([
      { type: "ready" },
      { type: "answer", sdp: "v=0\ns=webrtc_open,candidate:a,candidate:last\n" },
    ]),
  );
  line.hangUp();
});

it("takes the next call only once all of the last one has stopped", async () => {
  let stop = () => {};
  conversation.stop.mockReturnValueOnce(
    new Promise((resolve) => {
      stop = resolve;
    }),
  );
  const first = dial(open());
  await vi.waitFor(() => expect(first.heard()).toEqual([{ type: "ready" }]));
  first.send(END);
  await first.closed;
  const second = dial(open());
  await second.closed;
  expect(second.heard()).toEqual([{ type: "end", reason: "busy" }]);

  stop();
  await vi.waitFor(async () => {
    const third = dial(open());
    await vi.waitFor(() => expect(third.heard()).not.toEqual([]));
    const answer = third.heard();
    third.hangUp();
    expect(answer).toEqual([{ type: "ready" }]);
  });
});

it("ends a dictation once its last words are there", async () => {
  const line = dial(open({ mode: "dictation" }));
  await vi.waitFor(() => expect(line.heard()).toEqual([{ type: "ready" }]));
  line.send({ type: "finish" });
  await line.closed;
  expect(line.heard().slice(1)).toEqual([ACK, END]);
  expect(conversation.finish).toHaveBeenCalledOnce();
});

it("tells whether calls can be taken, and what they lack", async () => {
  const watch = dial({ type: "phone_call_watch", ...secret() });
  const phone_call = { desktop_running: true, dictation_ready: true, voice_ready: false };
  await vi.waitFor(() => expect(watch.heard()).toEqual([{ type: "phone_call_readiness", phone_call }]));
  watch.hangUp();

  const request = { action: "status", setup_id: uuid, chat_id, locale: "en" };
  const question = { type: "phone_call_setup", request_id: uuid, request, ...secret() };
  setup.mockResolvedValueOnce({ ok: false, error: "forbidden" });
  const refused = dial(question);
  await refused.closed;
  setup.mockRejectedValueOnce(new Error("no"));
  const failed = dial(question);
  await failed.closed;
  expect([...refused.heard(), ...failed.heard()]).toEqual([
    { ok: false, error: "forbidden" },
    { ok: false, error: "failed" },
  ]);
});
