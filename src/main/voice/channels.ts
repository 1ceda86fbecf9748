import { voicePushes, voiceRequests } from "@mivo/shared/bridge/requests/voice";
import type { VoiceReply, VoiceRequest } from "@mivo/shared/voice/contract";
import { whenPageLeaves } from "../app/page-leaves";
import { pushTo, registerChannel } from "../app/request-channel";
import type { HostChannels, HostPage } from "../host";
import { reportMainError } from "../process/errors";
import type { VoiceEngine } from "./engine";
import type { VoiceInstaller } from "./installer";

interface VoiceChannelOptions {
  /** There are voices for this computer. */
  readonly isAvailable: () => boolean;
  /** The person's account has voice. */
  readonly isEnabled: () => boolean;
  readonly isQuitting: () => boolean;
  readonly installer: VoiceInstaller;
  readonly engine: VoiceEngine;
}

/** The one chat that may speak. */
interface Attachment {
  readonly page: HostPage;
  readonly chat: string;
  readonly stopWatching: () => void;
}

type SpeechRequest = Extract<VoiceRequest, { readonly chat: string }>;
type AttachRequest = Extract<VoiceRequest, { readonly action: "attach" }>;

const DONE: VoiceReply = { ok: true };
const refuse = (error: "unavailable" | "busy"): VoiceReply => ({ ok: false, error });

/** Serves the page's requests for voices and speech. */
export function registerVoiceIpc(channels: HostChannels, options: VoiceChannelOptions) {
  const { isAvailable, isEnabled, isQuitting, installer, engine } = options;
  let attachment: Attachment | null = null;
  let isRemoving = false;

  function detach(): void {
    if (!attachment) return;
    attachment.stopWatching();
    attachment = null;
    engine.warm(false);
  }

  function attach(page: HostPage, { chat, expected }: AttachRequest): VoiceReply {
    if (attachment && attachment.page !== page) return refuse("busy");
    if (attachment?.chat === chat) return DONE;
    detach();
    attachment = { page, chat, stopWatching: whenPageLeaves(page, detach) };
    engine.warm(true);
    if (expected) void engine.prepare(expected.locale, expected.voice);
    return DONE;
  }

  async function remove(): Promise<VoiceReply> {
    isRemoving = true;
    try {
      await engine.reset();
      await installer.remove();
      return DONE;
    } finally {
      isRemoving = false;
      if (attachment) engine.warm(true);
    }
  }

  async function serveSpeech(request: SpeechRequest, page: HostPage): Promise<VoiceReply> {
    if (request.action === "attach") return attach(page, request);
    const own = attachment;
    if (own?.page !== page || own.chat !== request.chat) return refuse("unavailable");
    switch (request.action) {
      case "detach":
        detach();
        return DONE;
      case "cancel":
        engine.cancel(request.id);
        return DONE;
      case "speak": {
        const { id, text, locale, voice, speed } = request;
        return engine.speak({ id, text, locale, voice, speed }, (frame) => {
          if (attachment === own && isEnabled()) pushTo(page, voicePushes.onVoice, frame);
        });
      }
    }
  }

  registerChannel(channels, voiceRequests.voice, {
    refuse: () => refuse("unavailable"),
    async handle(request, { page }) {
      if (isQuitting() || isRemoving || !isAvailable() || !isEnabled() || page.isDestroyed())
        return refuse("unavailable");
      switch (request.action) {
        case "availability":
          return DONE;
        case "status":
          return installer.status();
        case "plan":
          return installer.plan(request.voice);
        case "download":
          return installer.download(request.voice, request.size).decision;
        case "cancel-download":
          await installer.cancel();
          return DONE;
        case "remove":
          return remove();
        default:
          return serveSpeech(request, page);
      }
    },
  });

  return {
    /** The account has no voice any more: nothing speaks or is downloaded. */
    async revoke(): Promise<void> {
      detach();
      try {
        await Promise.all([engine.reset(), installer.stop()]);
      } catch (cause) {
        reportMainError(new Error("Voice cleanup failed", { cause }), { site: "main.voice.revoke" });
      }
    },
    async stop(): Promise<void> {
      detach();
      await engine.reset();
    },
  };
}
