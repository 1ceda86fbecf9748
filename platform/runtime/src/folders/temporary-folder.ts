import { existsSync, mkdirSync, readdirSync, utimesSync } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { removeFolder, removeFolderSync } from "@mivo/node/remove-folder";

// Many programs unpack others into the folder for temporary files, and run what lies there already. So each chat has one of
// its own, of which every fence shows only its chat's, and so has each connector.

type Environment = Readonly<Record<string, string | undefined>>;

const KEPT_MS = 7 * 24 * 60 * 60_000;

/** Near the top of the person's home, since sockets lie in it, whose whole paths may have about a hundred letters. */
export const temporaryRoot = ({ HOME }: Environment) => join(HOME || homedir(), ".mivo", "tmp");

/** `owner`: the id of a session or connector. */
export const temporaryFolder = (environment: Environment, owner: string) =>
  join(temporaryRoot(environment), owner.slice(-8));

export function makeTemporaryFolder(environment: Environment, owner: string): string {
  const path = temporaryFolder(environment, owner);
  mkdirSync(path, { recursive: true, mode: 0o700 });
  const now = new Date();
  utimesSync(path, now, now);
  return path;
}

/** Once its AI app has ended: programs hide there what they have unpacked, and do so at each start. */
export function removeUnpacked(environment: Environment, session: string): void {
  const path = temporaryFolder(environment, session);
  if (!existsSync(path)) return;
  for (const name of readdirSync(path).filter((name) => name.startsWith(".")))
    removeFolderSync(join(path, name));
}

export const removeTemporaryFolder = (environment: Environment, session: string): void =>
  removeFolderSync(temporaryFolder(environment, session));

/** Clears away those in which no AI app has started for a week. */
export async function clearTemporaryFolders(environment: Environment, now: number): Promise<void> {
  const root = temporaryRoot(environment);
  const names = await readdir(root).catch(() => []);
  // One that cannot be removed keeps none of the others.
  await Promise.all(
    names.map(async (name) => {
      const path = join(root, name);
      if (now - (await lstat(path)).mtimeMs > KEPT_MS) await removeFolder(path);
    }),
  );
}

/** By these names programs find it. */
export const temporaryVariables = (path: string) => ({ TMPDIR: path, TEMP: path, TMP: path });
