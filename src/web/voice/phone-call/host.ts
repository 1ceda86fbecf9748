import type { PhoneDictationFailure } from "@mivo/shared/dictation/failure";
import type { PhoneCallMode, PhoneCallReadiness, PhoneCallState } from "@mivo/shared/phone/protocol";
import type { VoiceLocale } from "@mivo/shared/voice/contract";
import { bridgeOf } from "../../device/bridge";
import type { CallSetupPort } from "../call-setup/store";

// A page on a phone has a bridge of its own kind, which reaches the person's computer for calls.

export type PhoneCallOutcome =
  | "speechNotReady"
  | "voiceNotReady"
  /** The application on the computer is too old. */
  | "upgrade"
  | "busy"
  | "micBlocked"
  | "forbidden"
  | "expired"
  | "disconnected"
  | "failed"
  | "ended";

export interface PhoneCallRequest {
  readonly chat_id: string;
  readonly mode: PhoneCallMode;
  readonly reply_locale?: VoiceLocale;
}

export interface PhoneCallHandlers {
  /** What the computer tells. */
  readonly app: (line: PhoneCallState) => void;
  readonly microphone: (stream: MediaStream) => void;
  /** The coworker's voice. */
  readonly audio: (track: MediaStreamTrack) => void;
}

export interface PhoneHostCall {
  readonly done: Promise<PhoneCallOutcome>;
  readonly end: () => void;
  /** Ends a dictation once all of its text has come. */
  readonly finish: () => void;
  readonly failure?: PhoneDictationFailure;
}

export type PhoneReadiness = "offline" | "update" | PhoneCallReadiness;

export interface PhoneHost {
  /** null when no call can be made. */
  readonly phoneCall: (request: PhoneCallRequest, handlers: PhoneCallHandlers) => PhoneHostCall | null;
  readonly phoneCallReadiness?: {
    readonly subscribe: (listener: () => void) => () => void;
    readonly getSnapshot: () => PhoneReadiness;
    readonly refresh: () => void;
  };
  /** null when the computer cannot be reached. */
  readonly phoneSetup?: (chatId: string, locale: VoiceLocale) => CallSetupPort | null;
}

/** null on a computer, and in a browser that cannot hold calls. */
export function phoneHost(): PhoneHost | null {
  const bridge = bridgeOf() as Partial<PhoneHost> | null;
  const canCall = "RTCPeerConnection" in globalThis && navigator.mediaDevices?.getUserMedia !== undefined;
  return bridge?.phoneCall && canCall ? (bridge as PhoneHost) : null;
}
