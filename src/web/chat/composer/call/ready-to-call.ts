import { replyLocale } from "@mivo/shared/voice/spoken-text";
import type { DictationModelControls } from "../../../dictation/model-controls";
import { getTextLocale } from "../../../i18n/store";
import { coworkerReplyLocale } from "../../../voice/chat-adapters";
import type { VoiceModelControls } from "../../../voice/model-controls";

/** Whether the coworker can hear and speak; where not, offers to download what it takes. */
export async function isReadyToCall(
  coworkerId: string,
  dictation: DictationModelControls,
  voice: VoiceModelControls,
): Promise<boolean> {
  if (!dictation.getSnapshot().status) await dictation.execute("status");
  if (dictation.getSnapshot().status?.phase !== "ready") {
    dictation.open("download");
    return false;
  }
  const locale = replyLocale("", await coworkerReplyLocale(coworkerId), getTextLocale());
  const { preferences, status } = voice.store.getSnapshot();
  const speaker = preferences.choices[locale];
  if (status?.installed.includes(speaker)) return true;
  await voice.openDownload(speaker);
  return false;
}
