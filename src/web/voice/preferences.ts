/*
 * Keeps the chosen voices and the speed in the browser's storage as JSON. Reading checks the
 * stored text in steps and falls back to the defaults as a whole, so callers get a voice that fits
 * each language. Neither reading nor saving throws: failures are reported, and the page goes on
 * with what it has.
 */
import { reportHandledError } from "@mivo/shared/report/handled";
import type { ReadonlyDeep } from "@mivo/shared/values/readonly-deep";
import {
  VOICES_BY_LOCALE,
  type VoiceId,
  VoiceIdSchema,
  type VoiceLocale,
  VoiceLocaleSchema,
  VoiceSpeedSchema,
} from "@mivo/shared/voice/contract";
import { z } from "zod";

/** Who speaks each language, and how fast. */
export const VoicePreferencesSchema = z.strictObject({
  choices: z.record(VoiceLocaleSchema, VoiceIdSchema),
  speed: VoiceSpeedSchema,
});
export type VoicePreferences = ReadonlyDeep<z.infer<typeof VoicePreferencesSchema>>;

export const VOICE_PREFERENCES_KEY = "mivo.voice.preferences";

export const DEFAULT_VOICE_PREFERENCES: VoicePreferences = {
  choices: { en: "Heart", "nb-NO": "Ingrid", "pt-BR": "Beatriz" },
  speed: "normal",
};

export const voicesOf = (locale: VoiceLocale): readonly VoiceId[] => VOICES_BY_LOCALE[locale];

export function readVoicePreferences(): VoicePreferences {
  try {
    const stored = localStorage.getItem(VOICE_PREFERENCES_KEY);
    if (stored === null) return DEFAULT_VOICE_PREFERENCES;
    const preferences = VoicePreferencesSchema.parse(JSON.parse(stored));
    // The schema takes any known voice for any language, so Puck for Norwegian passes it and is
    // caught here. One such choice discards the others and the speed too.
    const fits = VoiceLocaleSchema.options.every((locale) =>
      voicesOf(locale).includes(preferences.choices[locale]),
    );
    return fits ? preferences : DEFAULT_VOICE_PREFERENCES;
  } catch (cause) {
    const error = new Error("Voice preferences could not be restored", { cause });
    reportHandledError(error, { site: "voice.preferences-read" });
    return DEFAULT_VOICE_PREFERENCES;
  }
}

export function saveVoicePreferences(preferences: VoicePreferences): void {
  try {
    // Storage can be full or blocked, and setItem then throws.
    localStorage.setItem(VOICE_PREFERENCES_KEY, JSON.stringify(preferences));
  } catch (cause) {
    const error = new Error("Voice preferences could not be saved", { cause });
    reportHandledError(error, { site: "voice.preferences-write" });
  }
}
