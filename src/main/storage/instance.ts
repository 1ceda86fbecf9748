import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "@mivo/node/replace-file";
import { z } from "zod";
import { readJsonOrNull } from "./shared-file";

/** Which process runs on a user-data folder. Its start time tells it from a later one with the same id. */
export const InstanceRecordSchema = z.object({
  pid: z.int().positive(),
  started: z.string().min(1).max(128).optional(),
});
type InstanceRecord = z.infer<typeof InstanceRecordSchema>;

const instanceFile = (userData: string) => join(userData, "instance.json");

export const readInstanceRecord = (userData: string): Promise<InstanceRecord | null> =>
  readJsonOrNull(instanceFile(userData), InstanceRecordSchema);

export async function writeInstanceRecord(userData: string, pid: number, started?: string): Promise<void> {
  const record = InstanceRecordSchema.parse({ pid, started });
  await mkdir(userData, { recursive: true });
  await replaceFile(instanceFile(userData), JSON.stringify(record));
}

export const removeInstanceRecord = (userData: string): Promise<void> =>
  rm(instanceFile(userData), { force: true });
