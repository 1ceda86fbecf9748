import { mkdirSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";

/**
 * Takes a Runtime folder for this process alone; null when another process has it. The lock is one of the
 * operating system's, held through an empty database, and so ends with its process, however that ends.
 */
export function lockFolder(directory: string): (() => void) | null {
  const folder = join(directory, "run");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const lock = new Database(join(folder, "lock"), { timeout: 0 });
  try {
    lock.exec("BEGIN EXCLUSIVE");
  } catch (error) {
    lock.close();
    if (error instanceof Database.SqliteError && error.code.startsWith("SQLITE_BUSY")) return null;
    throw error;
  }
  return () => lock.close();
}
