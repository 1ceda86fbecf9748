import type { PhoneCallSetupPart, PhoneCallSetupStatus } from "@mivo/shared/phone/protocol";
import { dictationForCall, voiceForCall } from "@mivo/shared/voice/call-needs";
import { VOICES_BY_LOCALE, type VoiceLocale } from "@mivo/shared/voice/contract";
import { isModelDownloadBusy } from "@mivo/shared/voice/model-download";
import type { Dictation } from "../dictation/create-dictation";
import { reportMainError } from "../process/errors";
import type { VoiceInstaller } from "../voice/installer";
import { type PhoneRuntime, readChatForCall } from "./chat";
import type { PhoneCallHandlers } from "./listener";

interface SetupOptions {
  readonly runtime: () => PhoneRuntime | null;
  readonly dictation: Pick<Dictation, "setup">;
  readonly voice: Pick<VoiceInstaller, "status" | "plan" | "download" | "cancel">;
}

/** A download that a phone asked for, until it has ended. */
interface Started {
  readonly key: string;
  readonly locale: VoiceLocale;
  readonly size: number;
}

const FORBIDDEN = { ok: false, error: "forbidden" } as const;

const isSettled = (part: PhoneCallSetupPart) => part.phase === "ready" || isModelDownloadBusy(part);

/** Tells a phone what calls lack on this computer, and downloads that within the sizes that the person agreed to. */
export function createPhoneSetup({ runtime: currentRuntime, dictation, voice }: SetupOptions) {
  let voiceDownload: Started | null = null;
  let dictationDownload: Started | null = null;

  async function planVoice(locale: VoiceLocale): Promise<number> {
    const plan = await voice.plan(VOICES_BY_LOCALE[locale][0]);
    if (!plan) throw new Error("Phone voice has no plan");
    return plan.size;
  }

  async function statusFor(locale: VoiceLocale): Promise<PhoneCallSetupStatus | null> {
    const [heard, status] = await Promise.all([dictation.setup.status(), voice.status()]);
    if (!status.available) return null;
    const spoken = await voiceForCall(status, VOICES_BY_LOCALE[locale], () => planVoice(locale));
    const asked = spoken.phase === "none" && voiceDownload?.locale === locale ? voiceDownload : null;
    return {
      dictation: dictationForCall(heard),
      voice: asked ? { phase: "downloading", size: asked.size, downloaded: 0 } : spoken,
    };
  }

  function downloadVoice(started: Started): void {
    const { decision, pending } = voice.download(VOICES_BY_LOCALE[started.locale][0], started.size);
    voiceDownload = started;
    const ended = Promise.all([decision, pending])
      .then(([reply]) => {
        if (!reply.ok) throw new Error(reply.error);
      })
      .catch((cause) => {
        const error = new Error("Phone voice download failed", { cause });
        reportMainError(error, { site: "main.voice.phone-setup" });
      });
    void ended.then(() => {
      if (voiceDownload === started) voiceDownload = null;
    });
  }

  async function downloadDictation(started: Started): Promise<void> {
    dictationDownload = started;
    const isWanted = () => dictationDownload === started;
    const begun = await dictation.setup.begin(started.size, isWanted);
    const forget = () => {
      if (isWanted()) dictationDownload = null;
    };
    if (begun) void begun.pending.then(forget);
    else forget();
  }

  const answer: PhoneCallHandlers["setup"] = async (request, signal) => {
    const runtime = currentRuntime();
    const scope = runtime?.accountScope() ?? null;
    if (!runtime || scope === null) return FORBIDDEN;
    const isGone = () => signal.aborted || runtime.accountScope() !== scope;
    const { chat_id, locale, setup_id } = request;
    if (!(await readChatForCall(runtime, chat_id, signal)) || isGone()) return FORBIDDEN;
    const key = JSON.stringify([scope, chat_id, locale, setup_id]);

    let status = await statusFor(locale);
    if (isGone()) return FORBIDDEN;
    if (request.action === "cancel") {
      await Promise.all([
        voiceDownload?.key === key && voice.cancel(),
        dictationDownload?.key === key && dictation.setup.cancel(() => dictationDownload?.key === key),
      ]);
    } else if (request.action === "download" && status) {
      const { dictation_bytes, voice_bytes } = request;
      const isAllowed =
        (isSettled(status.dictation) || status.dictation.size <= dictation_bytes) &&
        (isSettled(status.voice) || status.voice.size <= voice_bytes);
      if (isAllowed && !voiceDownload && !isSettled(status.voice))
        downloadVoice({ key, locale, size: status.voice.size });
      if (isAllowed && !dictationDownload && !isSettled(status.dictation))
        await downloadDictation({ key, locale, size: dictation_bytes });
    }
    if (request.action !== "status") status = await statusFor(locale);
    if (isGone()) return FORBIDDEN;
    return status ? { ok: true, status } : { ok: false, error: "failed" };
  };
  return answer;
}
