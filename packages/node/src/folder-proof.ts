import { createHmac } from "node:crypto";

// How the main process proves to the Runtime that a person has just chosen a folder: with a key that only the two have.

/** In the Runtime's folder. */
export const GRANT_KEY_FILE = "desktop-workspace-grant.key";
export const GRANT_KEY_BYTES = 32;

interface ChosenFolder {
  /** Where they chose it. */
  readonly source: string;
  readonly folder: string;
  /** Milliseconds since the epoch. */
  readonly at: number;
}

export const folderProof = (key: Buffer, { source, folder, at }: ChosenFolder): Buffer =>
  createHmac("sha256", key)
    .update(JSON.stringify([source, folder, at]))
    .digest();
