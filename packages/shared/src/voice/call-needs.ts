import type { DictationStatus } from "../dictation/contract";
import type { PhoneCallSetupPart } from "../phone/protocol";
import type { VoiceId, VoiceStatus } from "./contract";

// What a call lacks, on the computer as for a phone.

const spaceOnly = (error: string | undefined) => (error === "space" ? { error } : {});

export const dictationForCall = ({
  phase,
  size,
  downloaded,
  error,
}: DictationStatus): PhoneCallSetupPart => ({
  phase,
  size,
  downloaded,
  ...spaceOnly(error),
});

/** `voices`: any of them will do; `plan`: the bytes that the first of them takes, asked for only where that matters. */
export async function voiceForCall(
  status: VoiceStatus,
  voices: readonly VoiceId[],
  plan: () => Promise<number>,
): Promise<PhoneCallSetupPart> {
  const { installed, installedBytes, phase, size, downloaded, error } = status;
  if (voices.some((voice) => installed.includes(voice)))
    return { phase: "ready", size: installedBytes, downloaded: installedBytes };
  const isOwn = status.voice !== undefined && voices.includes(status.voice);
  if (isOwn && (phase === "downloading" || phase === "verifying")) return { phase, size, downloaded };
  const needed = await plan();
  // What failed may need more by now, which the person has to see before they agree to it.
  if (!isOwn || phase !== "failed" || needed > size) return { phase: "none", size: needed, downloaded: 0 };
  return { phase, size: needed, downloaded: Math.min(downloaded, needed), ...spaceOnly(error) };
}
