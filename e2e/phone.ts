import { createHash } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  type PhoneCallMode,
  type PhoneCallPhoneMessage,
  PhoneCallPhoneMessageSchema,
  type PhoneCallRequest,
  type PhoneCallSetupAction,
  type PhoneCallSetupReply,
  PhoneCallSetupReplySchema,
  type PhoneCallSignal,
  type PhoneCallStarted,
} from "@mivo/shared/phone/protocol";
import { PHONE_CALLS_PATH, PhoneCallPlaceSchema } from "@mivo/shared/phone/relayed";
import { type CallPackages, loadCallPackages } from "../platform/voice-engine/src/call/packages";
import { openSoundLine, type SoundLine } from "../platform/voice-engine/src/call/sound-line";

const ARCHIVE = join(import.meta.dirname, "../platform/voice-engine/release/calls/archive.json");
const HEARD_RATE = 16_000;
const WAV_HEADER_BYTES = 44;

interface PhoneSignIn {
  /** Where the relay answers. */
  readonly services: string;
  /** What it gave the phone at its sign-in. */
  readonly token: string;
}

interface PhoneOptions extends PhoneSignIn {
  /** What the caller says as soon as Mivo listens: one channel of 16 bits. */
  readonly recording: string;
  readonly chat: string;
  readonly mode?: PhoneCallMode;
  readonly onMessage?: (message: PhoneCallPhoneMessage) => void;
}

export interface PhoneCall {
  /** All that came out of the phone so far: 16000 samples a second. */
  heard(): Int16Array;
  hangUp(): Promise<void>;
  /** The last message, once the call is over. */
  readonly over: Promise<PhoneCallPhoneMessage | null>;
}

/** What a call takes, from where Mivo has it. */
async function downloadPackages(services: string): Promise<CallPackages> {
  const response = await fetch(`${services}/speech/voice/calls`);
  const content = Buffer.from(await response.arrayBuffer());
  const { sha256 } = JSON.parse(readFileSync(ARCHIVE, "utf8"));
  if (createHash("sha256").update(content).digest("hex") !== sha256)
    throw new Error("The online services give another archive than Mivo expects");
  const folder = mkdtempSync(join(tmpdir(), "mivo-phone-"));
  try {
    writeFileSync(join(folder, "calls"), content);
    return loadCallPackages(join(folder, "calls"));
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** The way from a phone to the person's computer. */
async function reachComputer({ services, token }: PhoneSignIn) {
  const address = services + PHONE_CALLS_PATH;
  const authorization = `Bearer ${token}`;
  const found = await fetch(address, { headers: { authorization } });
  if (!found.ok) throw new Error("No computer answers");
  const { runtime_id, instance_id } = PhoneCallPlaceSchema.parse(await found.json());
  async function send(request: PhoneCallRequest): Promise<Response> {
    const response = await fetch(address, {
      method: "POST",
      body: JSON.stringify(request),
      headers: { authorization, "content-type": "application/json" },
    });
    // A call that has ended takes no signals; its last message says why.
    if (response.ok || (request.type === "signal" && response.status === 404)) return response;
    throw new Error(`The relay answers a ${request.type} with status ${response.status}`);
  }
  return { place: { runtime_id, instance_id }, send };
}

/** What calls lack on the computer, after it did what the phone asks. */
export async function setUpFromPhone(
  phone: PhoneSignIn,
  request: PhoneCallSetupAction,
): Promise<PhoneCallSetupReply> {
  const { place, send } = await reachComputer(phone);
  return PhoneCallSetupReplySchema.parse(await (await send({ type: "setup", ...place, request })).json());
}

/** Calls a coworker as the app on a phone does, with a recording as the caller's voice. */
export async function callFromPhone(options: PhoneOptions): Promise<PhoneCall> {
  const { services, recording, chat, mode = "brainstorm", onMessage = () => {} } = options;
  const { place, send } = await reachComputer(options);

  const wav = readFileSync(recording);
  const heard: Buffer[] = [];
  const packages = await downloadPackages(services);
  let line: SoundLine | null = null;
  let callId = "";
  let isAnswered = false;
  const signal = (message: PhoneCallSignal) => send({ type: "signal", call_id: callId, signal: message });

  async function offer({ call_id, ice_servers }: PhoneCallStarted): Promise<void> {
    callId = call_id;
    line = openSoundLine(packages, {
      iceServers: ice_servers,
      isOpen: true,
      saidRate: wav.readUInt32LE(24),
      heardRate: HEARD_RATE,
      hear: (pcm) => heard.push(pcm),
      follow(state) {
        if (state === "connected") line?.say(new Uint8Array());
      },
    });
    const { peer } = line;
    await peer.setLocalDescription(await peer.createOffer());
    await signal({ type: "offer", sdp: peer.localDescription?.sdp ?? "" });
  }

  async function take(message: PhoneCallPhoneMessage): Promise<void> {
    if (message.type === "started") await offer(message);
    if (message.type === "answer") await line?.peer.setRemoteDescription(message);
    if (message.type === "state") {
      isAnswered ||= message.state === "speaking";
      // Who was not understood says it again.
      if (message.state === "listening" && !isAnswered) line?.say(wav.subarray(WAV_HEADER_BYTES));
    }
    onMessage(message);
  }

  const response = await send({ type: "start", ...place, chat_id: chat, mode });
  async function follow(): Promise<PhoneCallPhoneMessage | null> {
    let rest = "";
    let last: PhoneCallPhoneMessage | null = null;
    for await (const text of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
      const lines = (rest + text).split("\n");
      rest = lines.pop() ?? "";
      for (const each of lines) {
        last = PhoneCallPhoneMessageSchema.parse(JSON.parse(each));
        await take(last);
      }
    }
    await line?.close();
    return last;
  }
  const over = follow();
  return {
    over,
    heard() {
      const { buffer, byteOffset, length } = Buffer.concat(heard);
      return new Int16Array(buffer.slice(byteOffset, byteOffset + length));
    },
    async hangUp() {
      await signal({ type: "end" });
      await over;
    },
  };
}
