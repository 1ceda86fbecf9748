import type { PhoneCallMode } from "@mivo/shared/phone/protocol";
import type { PhoneCallOutcome, PhoneReadiness } from "./host";

/** Why a phone cannot be used to talk now. */
export type PhoneUnavailable =
  "offline" | "update" | "dictationNotReady" | "voiceNotReady" | "busy" | "micBlocked";

/** The outcomes of a call that say why the next one would end the same way. */
export const OUTCOME_REASONS: Partial<Record<PhoneCallOutcome, PhoneUnavailable>> = {
  speechNotReady: "dictationNotReady",
  voiceNotReady: "voiceNotReady",
  upgrade: "update",
  busy: "busy",
  micBlocked: "micBlocked",
};

/** What still counts of an earlier reason once the computer has told how it is. */
export const callBlockReason = (reason: PhoneUnavailable | null): PhoneUnavailable | null =>
  reason === "micBlocked" || reason === "update" ? reason : null;

export function phoneUnavailable(
  mode: PhoneCallMode,
  isOffline: boolean,
  readiness: PhoneReadiness,
  last: PhoneUnavailable | null,
): PhoneUnavailable | null {
  if (isOffline || readiness === "offline") return "offline";
  if (readiness === "update") return "update";
  if (!readiness.desktop_running) return "offline";
  const blocked = callBlockReason(last);
  if (blocked) return blocked;
  if (!readiness.dictation_ready) return "dictationNotReady";
  if (mode === "brainstorm" && !readiness.voice_ready) return "voiceNotReady";
  return last;
}
