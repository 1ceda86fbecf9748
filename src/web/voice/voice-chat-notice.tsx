/*
 * Opens a voice session for a chat while the component is mounted and turns the recovery state of
 * that session into one banner with one action. Preferences and installed voices reach the session
 * as functions, so it can read the latest values without being opened again. What went wrong comes
 * back through the session's own store, which the component subscribes to.
 */
import type { VoiceId } from "@mivo/shared/voice/contract";
import type { BrainstormLoop } from "@mivo/shared/voice/conversation";
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { SETTINGS_HASH } from "../router/hashes";
import { navigate } from "../router/router";
import { Banner } from "../ui/banner";
import { openChatVoice } from "./chat-voice";
import { languageName } from "./language-name";
import type { VoiceModelWithControls } from "./model-controls";
import { focusVoiceSettingsNext } from "./voice-model-row";

interface VoiceChatNoticeProps {
  readonly chat: string;
  readonly voice: VoiceModelWithControls;
  readonly installed: readonly VoiceId[];
  /** Has the call say it once more. */
  readonly repeat: BrainstormLoop["repeat"];
}

/**
 * Stands in while there is no session. React subscribes again whenever this function changes, so
 * it is kept outside the component, where it stays the same between renders.
 */
const subscribeToNothing = () => () => {};

/** Lets a chat speak while it is drawn, and says what keeps it from being heard. */
export function VoiceChatNotice({ chat, voice, installed, repeat }: VoiceChatNoticeProps) {
  const { text, locale } = useI18n();
  const [session, setSession] = useState<ReturnType<typeof openChatVoice>>(null);
  // Reads the props of the latest render, although the effect below runs again only for another
  // chat.
  const preferences = useEffectEvent(() => voice.preferences);
  const voices = useEffectEvent(() => installed);
  useEffect(() => {
    const opened = openChatVoice(
      chat,
      () => preferences(),
      () => voices(),
    );
    setSession(opened);
    // For another chat this runs before the next session is opened, so the old one is closed
    // first.
    return () => opened?.close();
  }, [chat]);
  const recovery = useSyncExternalStore(
    session?.recovery.subscribe ?? subscribeToNothing,
    session?.recovery.getSnapshot ?? (() => null),
  );
  // A voice that was missing needs no banner once it is installed. "stopped" does not depend on
  // what is installed, so it stays as long as the recovery does.
  if (!recovery || (recovery.kind !== "stopped" && installed.includes(recovery.voice))) return null;

  const show = (title: string, track: MessageKey, onClick: () => void) => (
    <Banner
      tone={recovery.kind === "stopped" ? "error" : "neutral"}
      icon={recovery.kind === "stopped" ? "circle-alert" : "circle-arrow-down"}
      title={title}
      action={{ label: text(track), track, onClick }}
    />
  );
  const { controls } = voice;
  switch (recovery.kind) {
    case "stopped":
      return show(text("voice.chat.stopped"), "common.tryAgain", () => repeat(recovery.retry));
    case "missing":
      return show(text("voice.chat.missing"), "voice.chat.settings", () => {
        // Asked for before navigating, since the row on the settings page looks for this wish as
        // soon as it shows.
        focusVoiceSettingsNext();
        navigate(SETTINGS_HASH);
        void controls.openDownload(recovery.voice);
      });
    case "download": {
      const language = languageName(recovery.locale, locale);
      return show(text("voice.chat.download", { language }), "voice.action.download", () => {
        void controls.openDownload(recovery.voice);
      });
    }
  }
}
