import type { ChildProcessWithoutNullStreams } from "node:child_process";
import type { IceServer, PhoneCallMode, PhoneCallSignal } from "@mivo/shared/phone/protocol";
import { reportMainError } from "../process/errors";
import { killChild, waitWithTimeout } from "../process/runner";
import { parseVoiceFrames } from "../voice/frames";
import { VOICE_PROTOCOL, type WebrtcMessage, WebrtcMessageSchema } from "../voice/protocol";

/** The most that the engine may leave unread. */
const IN_FLIGHT_LIMIT_BYTES = 131_072;
const CLOSE_LIMIT_MS = 1000;

export interface PhoneCall {
  readonly call_id: string;
  readonly chat_id: string;
  readonly mode: PhoneCallMode;
  readonly ice_servers: readonly IceServer[];
}

export interface MicrophoneFrame {
  readonly callId: string;
  readonly chatId: string;
  readonly mode: PhoneCallMode;
  readonly seq: number;
  readonly sampleRate: 16_000;
  readonly pcm: Uint8Array;
}

export type TurnDiagnostics = Extract<WebrtcMessage, { readonly type: "webrtc_diagnostics" }>;
type MicrophoneHeader = Extract<WebrtcMessage, { readonly type: "webrtc_mic_pcm" }>;

export interface TurnMarkers {
  readonly false_stop: boolean;
  readonly clipped_start: boolean;
}

interface SessionHandlers {
  readonly answer: (sdp: string) => void;
  readonly end: () => void;
  readonly microphone: (frame: MicrophoneFrame) => void;
  readonly connected: () => void;
  /** Adds what this process knows of the turn. */
  readonly turnDiagnostics: (message: TurnDiagnostics) => TurnDiagnostics;
  readonly record: (message: TurnDiagnostics) => void;
}

export interface WebrtcSession {
  readonly beginTurn: (turnId: string) => void;
  readonly endTurn: (turnId: string, markers: TurnMarkers) => void;
  readonly replyPcm: (turnId: string, pcm: Uint8Array) => void;
  readonly signal: (signal: Extract<PhoneCallSignal, { readonly type: "offer" | "ice" }>) => void;
  readonly stop: () => Promise<void>;
}

function readLine(line: string): { readonly control: WebrtcMessage } | { readonly audio: MicrophoneHeader } {
  const message = WebrtcMessageSchema.parse(JSON.parse(line));
  return message.type === "webrtc_mic_pcm" ? { audio: message } : { control: message };
}

/** One call's connection with the phone, which a voice engine of its own holds. */
export function createWebrtcSession(
  child: ChildProcessWithoutNullStreams,
  call: PhoneCall,
  handlers: SessionHandlers,
): WebrtcSession {
  const { call_id: callId, chat_id: chatId, mode } = call;
  let isAlive = true;
  /** The engine has the phone's offer. */
  let isOpened = false;
  let nextSeq = 0;
  let inFlight = 0;
  let stopping: Promise<void> | undefined;
  const closed = new Promise<void>((resolve) => child.once("close", () => resolve()));

  function write(type: string, fields: object = {}, pcm?: Uint8Array): void {
    if (!isAlive) return;
    const line = Buffer.from(
      `${JSON.stringify({ version: VOICE_PROTOCOL.webrtc, id: callId, type, ...fields })}\n`,
    );
    const length = Buffer.alloc(4);
    length.writeUInt32LE(pcm?.length ?? 0);
    const sent = pcm ? Buffer.concat([line, length, pcm]) : line;
    if (inFlight + sent.length > IN_FLIGHT_LIMIT_BYTES) throw new Error("Voice input is full");
    inFlight += sent.length;
    child.stdin.write(sent, (error) => {
      inFlight -= sent.length;
      if (error) handlers.end();
    });
  }

  function take(message: WebrtcMessage) {
    if (message.id !== undefined && message.id !== callId) throw new Error("Unexpected phone voice session");
    if (message.type === "webrtc_diagnostics") return handlers.record(handlers.turnDiagnostics(message));
    if (stopping) return;
    switch (message.type) {
      case "webrtc_answer":
        return handlers.answer(message.sdp);
      case "webrtc_connected":
        return handlers.connected();
      case "webrtc_closed":
        isOpened = false;
        return handlers.end();
      case "webrtc_rejected":
        return handlers.end();
    }
  }

  function hear({ id, seq }: MicrophoneHeader, pcm: Uint8Array): void {
    if (id !== callId || seq !== nextSeq) throw new Error("Unexpected phone microphone frame");
    nextSeq += 1;
    if (!stopping) handlers.microphone({ callId, chatId, mode, seq, sampleRate: 16_000, pcm });
  }

  const read = parseVoiceFrames(readLine, take, hear);
  child.stdout.on("data", (chunk: Buffer) => {
    if (!isAlive) return;
    try {
      read(chunk);
    } catch (cause) {
      const error = new Error("Phone voice engine stream failed", { cause });
      reportMainError(error, { site: "main.voice.phone-stream" });
      handlers.end();
    }
  });
  const lose = () => {
    isAlive = false;
    handlers.end();
  };
  child.once("close", lose);
  child.on("error", lose);
  for (const stream of [child.stdin, child.stdout, child.stderr]) stream.on("error", handlers.end);

  async function stop(): Promise<void> {
    if (!isAlive) return;
    try {
      if (isOpened) write("webrtc_close");
    } catch {
      // An engine that hangs takes no more, and is ended all the same.
    }
    child.stdin.end();
    if (!(await waitWithTimeout(closed, CLOSE_LIMIT_MS))) await killChild(child, CLOSE_LIMIT_MS);
  }

  return {
    beginTurn: (turn_id) => write("webrtc_begin_turn", { turn_id }),
    endTurn(turn_id, markers) {
      if (isOpened && !stopping) write("webrtc_end_turn", { turn_id, markers });
    },
    replyPcm(turn_id, pcm) {
      if (isOpened && !stopping) write("webrtc_reply_pcm", { turn_id }, pcm);
    },
    signal(signal) {
      if (signal.type === "offer") {
        write("webrtc_open", { sdp: signal.sdp, ice_servers: call.ice_servers });
        isOpened = true;
      } else if (signal.candidate !== "") write("webrtc_ice", { candidate: signal.candidate });
    },
    stop() {
      stopping ??= stop();
      return stopping;
    },
  };
}
