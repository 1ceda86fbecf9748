import type { VoiceId, VoiceRequest } from "@mivo/shared/voice/contract";
import { setBridgeSource } from "../src/web/device/bridge";
import * as chatVoice from "../src/web/voice/chat-voice";
import { DEFAULT_VOICE_PREFERENCES } from "../src/web/voice/preferences";

// A page in which one chat speaks, for its test. Whoever says "broken" is not heard.

const FRAMES = 5;
const SAMPLES = 960;

const sent: VoiceRequest[] = [];
let push = (_frame: unknown) => {};
let installed: readonly VoiceId[] = ["Heart"];

async function voice(request: VoiceRequest): Promise<unknown> {
  sent.push(request);
  if (request.action !== "speak") return { ok: true };
  if (request.text === "broken") return { ok: false, error: "engine" };
  const pcm = new Uint8Array(new Int16Array(SAMPLES).fill(16_384).buffer);
  for (let seq = 0; seq < FRAMES; seq += 1) push({ type: "audio", id: request.id, seq, pcm });
  return { ok: true };
}
const onVoice = (listener: typeof push) => {
  push = listener;
  return () => {};
};
setBridgeSource({ voice, onVoice, features: {} } as never);

const preferences = DEFAULT_VOICE_PREFERENCES;
const tools = {
  ...chatVoice,
  preferences,
  sent,
  session: chatVoice.openChatVoice(
    "chat",
    () => preferences,
    () => installed,
  ),
  install: (voices: readonly VoiceId[]) => {
    installed = voices;
  },
};

declare global {
  interface Window {
    readonly chatVoice: typeof tools;
  }
}
Object.assign(window, { chatVoice: tools });
