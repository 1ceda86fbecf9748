import { z } from "zod";

/** The settings record that holds the region in which this device formats dates and numbers. */
export const DEVICE_REGION_ID = "device-region";

function isLanguageTag(tag: string): boolean {
  try {
    return Intl.getCanonicalLocales(tag).length === 1;
  } catch {
    return false;
  }
}

function isSupportedLocale(tag: string): boolean {
  try {
    return Intl.DateTimeFormat.supportedLocalesOf(tag).length === 1;
  } catch {
    return false;
  }
}

function deviceRegionSchema(isLocale: (tag: string) => boolean) {
  const LocaleSchema = z.string().refine(isLocale);
  return z.strictObject({
    /** "system" follows the computer's own locale. */
    region: z.literal("system").or(LocaleSchema),
    system_locale: LocaleSchema,
  });
}

/** The form in which the record is read and written: any well-formed language tags. */
export const DeviceRegionSchema = deviceRegionSchema(isLanguageTag);
export type DeviceRegion = z.infer<typeof DeviceRegionSchema>;

/** Only locales in which this platform can format dates. */
export const SupportedDeviceRegionSchema = deviceRegionSchema(isSupportedLocale);
