/*
 * Finds out what a call lacks on this computer, the dictation model or the voice, and downloads or
 * cancels it behind the port that the set-up dialog uses. Opening the set-up settles the reply
 * language, makes sure that the dictation status was read and picks the voice for that language.
 * Each port then remembers the planned voice size and which downloads it started. Both shape what
 * later checks and cancels do.
 */
import type { DictationStatus } from "@mivo/shared/dictation/contract";
import type { PhoneCallSetupPart } from "@mivo/shared/phone/protocol";
import { joinStops } from "@mivo/shared/stores/join-stops";
import { dictationForCall, voiceForCall } from "@mivo/shared/voice/call-needs";
import type { VoiceId } from "@mivo/shared/voice/contract";
import { downloadSizeNeeded, isModelDownloadBusy } from "@mivo/shared/voice/model-download";
import { replyLocale } from "@mivo/shared/voice/spoken-text";
import { getTextLocale } from "../../i18n/store";
import type { VoiceModelControls } from "../model-controls";
import { type CallSetupOptions, type CallSetupPort, type CallSetupStatus, openCallSetup } from "./store";

/**
 * A failed part counts as missing too, so it can be downloaded again.
 */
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
  // Keeps cancel from stopping a download that was begun elsewhere, such as in the settings.
  const started = { dictation: false, voice: false };

  async function planVoice(): Promise<number> {
    // Asked once and then reused by later checks, until a download resets it.
    planned ??= (await voice.planForCall(selection)).size;
    return planned;
  }

  async function check(): Promise<CallSetupStatus> {
    const heard = dictation.getSnapshot().status;
    const spoken = voice.store.getSnapshot().status;
    // Both statuses have to be read before a check; an unread one makes it fail rather than pass
    // for a missing model.
    if (!heard || !spoken) throw new Error("Missing call setup status");
    return { dictation: dictationForCall(heard), voice: await voiceForCall(spoken, [selection], planVoice) };
  }

  // Clears the plan, so that a later check asks for the size anew. If a plan comes back, its size
  // is kept for the next check and the voice no longer counts as started here.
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
      return joinStops([dictation.subscribe(listener), voice.store.subscribe(listener)]);
    },
    async download(shown) {
      const now = await check();
      // The person agreed to the size shown. If 100 was shown and 150 is needed now, nothing
      // starts; with 80 it goes on.
      if (downloadSizeNeeded(now.dictation) > downloadSizeNeeded(shown.dictation)) return;
      const plan = isMissing(now.voice) ? await voice.planForCall(selection) : null;
      // The voice is held to the shown size as well. A larger plan is remembered, so the next
      // check can show it, and neither part is downloaded.
      if (plan && plan.size > shown.voice.size) {
        planned = plan.size;
        return;
      }
      const needsDictation = isMissing(now.dictation);
      // An earlier true survives a second try in which only the voice is missing.
      started.dictation ||= needsDictation;
      await Promise.all([
        plan && downloadVoice(plan.size),
        needsDictation && dictation.execute("download", "call"),
      ]);
    },
    async cancel() {
      const now = await check();
      // A part is cancelled only if this port started it and it is still busy.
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
  // Reads the status where that has not happened yet, since the port's check throws without it.
  if (asked && !asked.getSnapshot().status) await asked.execute("status");
  // Asked again because the target may have gone or changed during the waits above.
  const callee = target();
  if (!callee) return;
  const { agent, dictation, voice } = callee;
  // Fixed for the life of the port: a voice chosen later in the settings does not change this
  // set-up.
  const selection = voice.store.getSnapshot().preferences.choices[reply];
  const port = createCallSetupPort(dictation, voice, selection);
  openCallSetup({ ...options, agent, reply, selection, port, phone: false });
}
