import { DEVICE_REGION_ID, DeviceRegionSchema } from "@mivo/shared/records/device-region";
import type { Records } from "../records/records";

/** Keeps with the person's choice of a region what their computer uses, which counts until they choose. */
export function storeSystemLocale(records: Records, systemLocale: string): void {
  const stored = records.get("settings", DEVICE_REGION_ID);
  const known = DeviceRegionSchema.safeParse(stored?.value).data;
  // A newer version may have stored a choice that this one cannot read.
  if (known ? known.system_locale === systemLocale : stored) return;
  const next = DeviceRegionSchema.safeParse({
    region: known?.region ?? "system",
    system_locale: systemLocale,
  });
  if (next.success) records.put("settings", DEVICE_REGION_ID, next.data);
}
