/*
 * Lets a person choose a voice for each locale, hear its sample clip and set the speed.
 * useVoicePreview keeps what is playing twice: in a ref with the audio element, which callbacks
 * can compare at once, and in state, which redraws the buttons. VoicePreviewRow shares one preview
 * among its languages, so a clip started for one stops that of another. Choices and speed go out
 * through the controls, and the row shows what the preferences say.
 */
import { reportHandledError } from "@mivo/shared/report/handled";
import {
  type VoiceId,
  type VoiceLocale,
  VoiceLocaleSchema,
  VoiceSpeedSchema,
} from "@mivo/shared/voice/contract";
import { Fragment, useEffect, useRef, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { Button, ContentLayer } from "../ui/button";
import { Icon } from "../ui/icon";
import { SegmentedControl } from "../ui/segmented";
import { Select } from "../ui/select";
import { dismissToastsByTitle, showErrorToast } from "../ui/toasts";
import type { VoiceModelWithControls } from "./model-controls";
import { voicesOf } from "./preferences";
import { VOICE_SAMPLE_CLIPS } from "./samples";

/**
 * A locale without a key is a type error because of satisfies, while as const keeps the exact keys
 * for text and track.
 */
export const VOICE_PICKER_KEYS = {
  en: "voice.picker.en",
  "nb-NO": "voice.picker.nb",
  "pt-BR": "voice.picker.pt",
} as const satisfies Record<VoiceLocale, string>;

/** Plays how a voice sounds, one at a time; asked again, it stops. */
export function useVoicePreview() {
  const [playing, setPlaying] = useState<VoiceId | null>(null);
  // Changes at once, whereas the state is seen only in the next render; end has to know straight
  // away which clip counts.
  const current = useRef<{ readonly voice: VoiceId; readonly clip: HTMLAudioElement } | null>(null);
  useEffect(
    () => () => {
      // The clip is not part of the page and would play on after the row is gone. With the ref
      // cleared, a play that is still pending finds itself out of date and reports nothing.
      current.current?.clip.pause();
      current.current = null;
    },
    [],
  );

  // Stops whatever plays and only then compares the voices. With Puck playing, a call for Puck
  // ends there, while a call for Lars goes on to start a new clip.
  async function preview(voice: VoiceId): Promise<void> {
    const last = current.current;
    last?.clip.pause();
    // Cleared before anything is awaited: pausing a clip that has not begun yet makes its play
    // reject, and that rejection must find the clip no longer current.
    current.current = null;
    setPlaying(null);
    if (last?.voice === voice) return;
    const clip = new Audio(VOICE_SAMPLE_CLIPS[voice]);
    current.current = { voice, clip };
    setPlaying(voice);
    // Serves both a clip that has played to its end and one that could not start. It clears the
    // state only while its own clip is current, so a late event from an older clip cannot switch
    // off a newer one. The result tells the catch below whether the failure still matters.
    const end = () => {
      const isCurrent = current.current?.clip === clip;
      if (isCurrent) {
        current.current = null;
        setPlaying(null);
      }
      return isCurrent;
    };
    clip.addEventListener("ended", end);
    try {
      await clip.play();
      // play resolves when the sound begins, not when it ends, so a notice of an earlier failure
      // goes away as soon as a clip is heard.
      dismissToastsByTitle("voice.chat.stopped");
    } catch (cause) {
      // A clip that was stopped on purpose before it began lands here too, and is no error to
      // show.
      if (!end()) return;
      reportHandledError(new Error("Voice preview failed", { cause }), { site: "voice.preview" });
      // end has already cleared the ref, so the failed clip does not make the retry count as a
      // second press, which would only stop it.
      showErrorToast({ key: "voice.chat.stopped" }, { retry: () => void preview(voice) });
    }
  }
  return { playing, preview };
}

const LABEL_CLASSES = "wrap-anywhere min-w-0 text-small phone:col-span-2";

interface VoicePreviewRowProps {
  readonly state: VoiceModelWithControls;
}

/** Who speaks each language, how that sounds, and how fast. */
export function VoicePreviewRow({ state: { preferences, controls } }: VoicePreviewRowProps) {
  const { text } = useI18n();
  const { playing, preview } = useVoicePreview();
  const speedLabel = text("voice.speed.title");
  return (
    <div className="grid grid-cols-[1fr_auto_auto] items-center gap-x-space-8 gap-y-space-12 pr-space-14 pb-space-14 pl-[calc(var(--spacing-tile)+var(--spacing-space-12)+var(--spacing-space-14))] phone:grid-cols-[auto_1fr] phone:justify-items-start phone:gap-y-space-8 phone:pl-space-14">
      {VoiceLocaleSchema.options.map((locale) => {
        const chosen = preferences.choices[locale];
        const isPlaying = playing === chosen;
        const label = text(VOICE_PICKER_KEYS[locale]);
        const action = isPlaying ? "voice.preview.stop" : "voice.preview.play";
        return (
          <Fragment key={locale}>
            <span className={LABEL_CLASSES}>{label}</span>
            <Select
              label={label}
              track={VOICE_PICKER_KEYS[locale]}
              look="raised"
              availableReadOnly
              value={chosen}
              onChange={(voice) => {
                // Asking for the voice that is playing stops it. Without this the old clip would
                // sound on while the button already offers to play the new voice.
                if (isPlaying) void preview(chosen);
                controls.pick(locale, voice);
              }}
            >
              {voicesOf(locale).map((voice) => (
                <option key={voice} value={voice}>
                  {voice}
                </option>
              ))}
            </Select>
            <Button
              variant="ghost"
              size="sm"
              track={action}
              availableReadOnly
              label={isPlaying ? text(action) : text("voice.preview.name", { voice: chosen })}
              onClick={() => void preview(chosen)}
              className="phone:px-space-6 phone:text-left"
            >
              <span className="grid">
                <ContentLayer shown={!isPlaying}>
                  <Icon name="play" size={14} />
                  {text("voice.preview.play")}
                </ContentLayer>
                <ContentLayer shown={isPlaying}>
                  <Icon name="pause" size={14} />
                  {text("voice.preview.stop")}
                </ContentLayer>
              </span>
            </Button>
          </Fragment>
        );
      })}
      <span className={LABEL_CLASSES}>{speedLabel}</span>
      <div className="col-span-2 justify-self-end phone:justify-self-start">
        <SegmentedControl
          label={speedLabel}
          track="voice.speed.title"
          value={preferences.speed}
          options={VoiceSpeedSchema.options.map((value) => ({ value, label: text(`voice.speed.${value}`) }))}
          onChange={controls.speed}
        />
      </div>
    </div>
  );
}
