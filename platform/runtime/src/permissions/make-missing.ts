import { existsSync, mkdirSync, writeFileSync } from "node:fs";

export const words = (text = ""): readonly string[] => text.split(/\s+/).filter(Boolean);

/** Makes a folder, or a file with a text, which nobody could make behind a fence. */
export function makeMissing(path: string, text: string | null = null): void {
  if (existsSync(path)) return;
  try {
    if (text === null) mkdirSync(path, { recursive: true, mode: 0o700 });
    else writeFileSync(path, text, { flag: "wx", mode: 0o600 });
  } catch {
    // It is a link that leads nowhere, or the person keeps the folder closed.
  }
}
