import type { DictationStatus } from "@mivo/shared/dictation/contract";
import type { PhoneCallSetupPart } from "@mivo/shared/phone/protocol";
import type { VoiceId } from "@mivo/shared/voice/contract";
import { downloadSizeNeeded, isModelDownloadBusy } from "@mivo/shared/voice/model-download";
import { replyLocale } from "@mivo/shared/voice/spoken-text";
import { getTextLocale } from "../../i18n/store";
import type { VoiceModelControls } from "../model-controls";
import { type CallSetupOptions, type CallSetupPort, type CallSetupStatus, openCallSetup } from "./store";

const spaceOnly = (error: string | undefined) => (error === "space" ? { error } : {});
const isMissing = (part: PhoneCallSetupPart) => part.phase !== "ready" && !isModelDownloadBusy(part);

/** What a call's set-up uses of the dictation model. */
interface DictationSetup {
  readonly getSnapshot: () => { readonly status: DictationStatus | null };
  readonly subscribe: (listener: () => void) => () => void;
  readonly execute: (action: "status" | "download" | "cancel", origin?: "call") => Promise<void>;
}

/** Sets calls up on this computer. */
export function createCallSetupPort(
  dictation: DictationSetup,
  voice: VoiceModelControls,
  selection: VoiceId,
): CallSetupPort {
  /** What the voice takes, once that was asked. */
  let planned: number | null = null;
  const started = { dictation: false, voice: false };

  async function voicePart(): Promise<PhoneCallSetupPart> {
    const { status } = voice.store.getSnapshot();
    if (!status) throw new Error("Missing call setup status");
    if (status.installed.includes(selection)) {
      const { installedBytes: size } = status;
      return { phase: "ready", size, downloaded: size };
    }
    const { phase, size, downloaded, error } = status;
    // What failed may need more by now, which the person has to see before they agree to it.
    const hasGrown = phase === "failed" && planned !== null && planned > size;
    if (status.voice === selection && phase !== "idle" && !hasGrown) {
      return { phase, size, downloaded, ...spaceOnly(error) };
    }
    planned ??= (await voice.planForCall(selection)).size;
    return { phase: "none", size: planned, downloaded: 0 };
  }

  async function check(): Promise<CallSetupStatus> {
    const { status } = dictation.getSnapshot();
    if (!status) throw new Error("Missing call setup status");
    const { phase, size, downloaded, error } = status;
    return { dictation: { phase, size, downloaded, ...spaceOnly(error) }, voice: await voicePart() };
  }

  async function downloadVoice(size: number): Promise<void> {
    started.voice = true;
    planned = null;
    const grown = await voice.downloadForCall(selection, size);
    if (!grown) return;
    planned = grown.size;
    started.voice = false;
  }

  return {
    check,
    subscribe(listener) {
      const stops = [dictation.subscribe(listener), voice.store.subscribe(listener)];
      return () => {
        for (const stop of stops) stop();
      };
    },
    async download(shown) {
      const now = await check();
      if (downloadSizeNeeded(now.dictation) > downloadSizeNeeded(shown.dictation)) return;
      const plan = isMissing(now.voice) ? await voice.planForCall(selection) : null;
      if (plan && plan.size > shown.voice.size) {
        planned = plan.size;
        return;
      }
      const needsDictation = isMissing(now.dictation);
      started.dictation ||= needsDictation;
      await Promise.all([
        plan && downloadVoice(plan.size),
        needsDictation && dictation.execute("download", "call"),
      ]);
    },
    async cancel() {
      const now = await check();
      await Promise.all([
        started.dictation && isModelDownloadBusy(now.dictation) && dictation.execute("cancel", "call"),
        started.voice && isModelDownloadBusy(now.voice) && voice.act("cancel-download"),
      ]);
    },
  };
}

interface CallTarget {
  readonly agent: string;
  readonly dictation: DictationSetup;
  readonly voice: VoiceModelControls;
}

interface DesktopSetupOptions extends Pick<CallSetupOptions, "chat" | "start" | "callFromToast"> {
  /** The language that the coworker's instructions ask for. */
  readonly profile: Promise<string | undefined>;
  /** null once nobody can be called any more. */
  readonly target: () => CallTarget | null;
}

export async function openDesktopCallSetup({
  profile,
  target,
  ...options
}: DesktopSetupOptions): Promise<void> {
  const reply = replyLocale("", await profile, getTextLocale());
  const asked = target()?.dictation;
  if (asked && !asked.getSnapshot().status) await asked.execute("status");
  const callee = target();
  if (!callee) return;
  const { agent, dictation, voice } = callee;
  const selection = voice.store.getSnapshot().preferences.choices[reply];
  const port = createCallSetupPort(dictation, voice, selection);
  openCallSetup({ ...options, agent, reply, selection, port, phone: false });
}
