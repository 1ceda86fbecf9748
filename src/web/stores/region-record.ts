import { DEVICE_REGION_ID, type DeviceRegion, DeviceRegionSchema } from "@mivo/shared/records/device-region";
import { createRecordsTools } from "@mivo/shared/records/tools";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { useEffect } from "react";
import { regionStore } from "../i18n/region";
import { currentRuntime, useRuntimeClient } from "./current-runtime";
import { onRecordChange } from "./record-session";

type Reply<Data> =
  { readonly ok: true; readonly data: Data } | { readonly ok: false; readonly error: RuntimeErrorData };

/** What is needed here of the tools for the Runtime's records. */
export interface RegionRecords {
  readonly get: (
    collection: "settings",
    id: string,
  ) => Promise<Reply<{ readonly value?: unknown; readonly version: number }>>;
  readonly put: (
    collection: "settings",
    id: string,
    value: DeviceRegion,
    guard: { readonly if_version: number },
  ) => Promise<Reply<unknown>>;
}

/** The Runtime refused a call about the region; the call itself has reported that already. */
export class RegionToolFailure extends Error {
  override readonly name = "RegionToolFailure";
}

const SAVE_ATTEMPTS = 5;

async function readStored(records: RegionRecords) {
  const reply = await records.get("settings", DEVICE_REGION_ID);
  if (!reply.ok) {
    throw new RegionToolFailure("Could not read the device Region setting", { cause: reply.error });
  }
  const { value, version } = reply.data;
  return { version, value: version === 0 ? null : DeviceRegionSchema.parse(value) };
}

/** The stored setting, or null before there is one. */
export async function readRegionSetting(records: RegionRecords): Promise<DeviceRegion | null> {
  return (await readStored(records)).value;
}

/** Changes the stored setting, and starts afresh from what another writer made of it meanwhile. */
export async function writeRegionSetting(
  records: RegionRecords,
  patch: Partial<DeviceRegion>,
): Promise<DeviceRegion> {
  let refusal: RuntimeErrorData = { code: "internal_error", message: "The save did not complete" };
  for (let attempt = 0; attempt < SAVE_ATTEMPTS; attempt += 1) {
    const stored = await readStored(records);
    const next = DeviceRegionSchema.parse({ region: "system", ...stored.value, ...patch });
    const reply = await records.put("settings", DEVICE_REGION_ID, next, { if_version: stored.version });
    if (reply.ok) return next;
    refusal = reply.error;
    if (refusal.code !== "record_version_conflict") break;
  }
  throw new RegionToolFailure("Could not save the device Region setting", { cause: refusal });
}

const recordsOf = (runtime: RuntimeCaller | null) => runtime && createRecordsTools(runtime);

function reportFault(error: unknown, site: string) {
  if (!(error instanceof RegionToolFailure)) reportHandledError(error, { site });
}

/** Saves the person's choice, a locale tag or "system"; false when it could not be saved. */
export async function saveRegion(
  region: string,
  records: RegionRecords | null = recordsOf(currentRuntime()),
): Promise<boolean> {
  if (!records) return false;
  try {
    regionStore.set(await writeRegionSetting(records, { region }));
    return true;
  } catch (error) {
    reportFault(error, "settings.region.save");
    return false;
  }
}

/** Tells of each record that changed, and of null when any may have. */
type OnRecordChange = (
  listener: (change: { readonly table: string; readonly id: string } | null) => void,
) => () => void;

/** Keeps the page's region in step with the stored one until the returned function is called. */
export function followRegionSetting(records: RegionRecords, onChange: OnRecordChange): () => void {
  let latestRead = 0;
  const read = async () => {
    latestRead += 1;
    const thisRead = latestRead;
    try {
      const setting = await readRegionSetting(records);
      if (setting && thisRead === latestRead) regionStore.set(setting);
    } catch (error) {
      reportFault(error, "settings.region.read");
    }
  };
  const stopListening = onChange((change) => {
    if (!change || (change.table === "settings" && change.id === DEVICE_REGION_ID)) void read();
  });
  void read();
  return () => {
    latestRead += 1;
    stopListening();
  };
}

/** Keeps the page's region in step for as long as the app is shown, whatever connection it has. */
export function useRegionSettingSync(): void {
  const runtime = useRuntimeClient();
  useEffect(() => {
    const records = recordsOf(runtime);
    if (records) return followRegionSetting(records, onRecordChange);
  }, [runtime]);
}
