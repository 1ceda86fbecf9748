import { NATIVE_MESSAGES } from "../i18n/messages/native";
import type { VoiceLocale } from "./contract";

export interface WorkingCuePhrases {
  readonly first: readonly string[];
  readonly later: readonly string[];
}

/** What a coworker says while the answer is not there yet; with `helper` one that waits for its helper. */
export function workingCuePhrases(locale: VoiceLocale, helper = false): WorkingCuePhrases {
  const texts = NATIVE_MESSAGES[locale];
  return helper
    ? {
        first: [texts["voice.cue.helper.first.one"], texts["voice.cue.helper.first.two"]],
        later: [
          texts["voice.cue.helper.later.one"],
          texts["voice.cue.helper.later.two"],
          texts["voice.cue.helper.later.three"],
        ],
      }
    : {
        first: [texts["voice.cue.first.one"], texts["voice.cue.first.two"]],
        later: [texts["voice.cue.later.one"], texts["voice.cue.later.two"], texts["voice.cue.later.three"]],
      };
}
