import { LOCAL_RECORD_ID } from "@mivo/shared/records/owner-scope";
import type { Settings } from "@mivo/shared/records/settings";
import { saveRecord } from "../stores/record-write";
import { getSettings } from "../stores/records";
import { settingsSaveToast } from "./save-notice";

/** Saves some of the person's settings, and leaves the others as they are. */
export function changeSettings(change: Partial<Settings>): Promise<boolean> {
  const settings = getSettings();
  return saveRecord("settings", LOCAL_RECORD_ID, { ...settings, ...change }, settings);
}

/** The same for a control that has no place of its own to tell of a failure. */
export async function changeSettingsOrTell(change: Partial<Settings>): Promise<void> {
  settingsSaveToast(await changeSettings(change));
}
