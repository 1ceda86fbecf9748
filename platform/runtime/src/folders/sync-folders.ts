import { readdir } from "node:fs/promises";
import { hostname } from "node:os";
import { extname, join, relative } from "node:path";

export type SyncProvider = "onedrive" | "icloud";

const MAX_ENTRIES = 20_000;
const MAX_CONFLICTS = 100;

/** The service that keeps a folder in step with other computers. */
export function syncProviderOf(folder: string): SyncProvider | null {
  if (/[/\\]OneDrive(?: ?- ?[^/\\]+)?(?:[/\\]|$)/i.test(folder)) return "onedrive";
  return /[/\\](?:Mobile Documents|iCloudDrive|iCloud Drive)(?:[/\\]|$)/i.test(folder) ? "icloud" : null;
}

/** The names that a provider gives to the second version of a file that two computers changed at once. */
const originalName: Readonly<Record<SyncProvider, (name: string) => string | null>> = {
  onedrive(name) {
    const ending = extname(name);
    const mark = `-${hostname()}`;
    const stem = name.slice(0, name.length - ending.length);
    return stem.toLowerCase().endsWith(mark.toLowerCase()) ? stem.slice(0, -mark.length) + ending : null;
  },
  icloud(name) {
    const found = /^(.+) \d{1,2}(\.[^.]*)?$/.exec(name);
    return found ? `${found[1]}${found[2] ?? ""}` : null;
  },
};

/** The second versions that lie beside their originals, as paths within the folder. */
export async function syncConflicts(folder: string, provider: SyncProvider): Promise<readonly string[]> {
  const conflicts: string[] = [];
  const waiting = [folder];
  let seen = 0;
  for (let next = waiting.shift(); next !== undefined; next = waiting.shift()) {
    const entries = await readdir(next, { withFileTypes: true }).catch(() => []);
    const names = new Set(entries.map(({ name }) => name));
    for (const entry of entries) {
      if (entry.isDirectory()) {
        if (!entry.name.startsWith(".") && entry.name !== "node_modules")
          waiting.push(join(next, entry.name));
        continue;
      }
      const original = originalName[provider](entry.name);
      if (original !== null && names.has(original)) conflicts.push(relative(folder, join(next, entry.name)));
    }
    seen += entries.length;
    if (seen > MAX_ENTRIES || conflicts.length >= MAX_CONFLICTS) break;
  }
  return conflicts;
}
