import { mkdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { replaceFile } from "@mivo/node/replace-file";
import { z } from "zod";

/** Where the window was when it was last open. */
export const WindowStateFileSchema = z.strictObject({
  display_id: z.int(),
  x: z.int(),
  y: z.int(),
  width: z.int().positive(),
  height: z.int().positive(),
  maximized: z.boolean(),
  zoom_factor: z.number().nullable().default(null).catch(null),
});
export type WindowStateFile = z.infer<typeof WindowStateFileSchema>;

export const windowStateFile = (userData: string): string => join(userData, "window-state.json");

export interface WindowStateStore {
  /** Fails when there is no file, or none that fits. */
  load(): Promise<WindowStateFile>;
  save(state: WindowStateFile): Promise<void>;
}

export const windowStateStore = (file: string): WindowStateStore => ({
  load: async () => WindowStateFileSchema.parse(JSON.parse(await readFile(file, "utf8"))),
  async save(state) {
    await mkdir(dirname(file), { recursive: true });
    await replaceFile(file, JSON.stringify(state));
  },
});
