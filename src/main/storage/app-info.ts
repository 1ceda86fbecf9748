import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "@mivo/node/replace-file";
import { SCHEMA_VERSION } from "@mivo/shared/store-schema/version";
import { z } from "zod";
import { readJsonOrNull } from "./shared-file";

/** Which version last started on a user-data folder, and the newest store that it can read. */
export const AppInfoSchema = z.object({
  version: z.string().min(1),
  supportedSchema: z.int().min(0),
});
type AppInfo = z.infer<typeof AppInfoSchema>;

const appInfoFile = (userData: string) => join(userData, "app-info.json");

export const readAppInfo = (userData: string): Promise<AppInfo | null> =>
  readJsonOrNull(appInfoFile(userData), AppInfoSchema);

export async function writeAppInfo(userData: string, version: string): Promise<void> {
  const info = AppInfoSchema.parse({ version, supportedSchema: SCHEMA_VERSION });
  await mkdir(userData, { recursive: true });
  await replaceFile(appInfoFile(userData), JSON.stringify(info));
}
