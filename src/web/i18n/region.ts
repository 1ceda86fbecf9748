import { LOCALES } from "@mivo/shared/i18n/locales";
import { type DeviceRegion, DeviceRegionSchema } from "@mivo/shared/records/device-region";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useSyncExternalStore } from "react";
import { useStore } from "../hooks/use-store";
import { keptPer } from "./formats";

/** The page's copy of the region setting: the person's choice and the locale of the computer. */
export const regionStore = createExternalStore<DeviceRegion>({ region: "system", system_locale: "en-GB" });

const DEFAULT_FORMAT_LOCALE = "en-GB";

const languageOf = (tag: string): string => new Intl.Locale(tag).language;

/** The platform takes a frame's time to find out what it formats for. Mivo's own languages are among that. */
const isSupported = keptPer(
  (tag: string) =>
    LOCALES.some((locale) => languageOf(locale) === languageOf(tag)) ||
    Intl.DateTimeFormat.supportedLocalesOf(tag).length > 0,
);

function localeOfSetting<Fallback>(setting: DeviceRegion, fallback: Fallback): string | Fallback {
  const tag = setting.region === "system" ? setting.system_locale : setting.region;
  return isSupported(tag) ? tag : fallback;
}

/** The locale that a region setting stands for, if the setting is sound and this platform formats for it. */
export function regionLocaleOr<Fallback>(value: unknown, fallback: Fallback): string | Fallback {
  const setting = DeviceRegionSchema.safeParse(value).data;
  return setting ? localeOfSetting(setting, fallback) : fallback;
}

export const regionLocale = (value: unknown): string => regionLocaleOr(value, DEFAULT_FORMAT_LOCALE);

/** The locale in which dates, times and numbers are written. */
export const getFormatLocale = (): string =>
  localeOfSetting(regionStore.getSnapshot(), DEFAULT_FORMAT_LOCALE);

export function useFormatLocale(): string {
  return useSyncExternalStore(regionStore.subscribe, getFormatLocale);
}

export function useRegionSetting(): DeviceRegion {
  return useStore(regionStore);
}
