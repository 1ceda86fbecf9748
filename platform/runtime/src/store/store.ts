import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { APP_MIGRATIONS } from "@mivo/shared/store-schema/app";
import { CORE_MIGRATIONS, type MigrationStep } from "@mivo/shared/store-schema/core";
import Database from "better-sqlite3";
import { newerStoreError } from "./obstacle";

export const STORE_FILE = "store.db";
/** Stands beside a store from its first day on, and so tells a lost store from one that never was. */
export const STORE_MARK = "store.created";

/** How many steps of each chain a store has applied; kept as one number, like the schema version itself. */
interface AppliedSteps {
  readonly core: number;
  readonly app: number;
}

export function appliedSteps(database: Database.Database): AppliedSteps {
  const version = Number(database.pragma("user_version", { simple: true }));
  return { core: Math.floor(version / 65_536), app: version % 65_536 };
}

export const isNewerStore = ({ core, app }: AppliedSteps) =>
  core > CORE_MIGRATIONS.length || app > APP_MIGRATIONS.length;

/** Opens the store of a Runtime folder, brings it up to date, and creates it where there is none. */
export function openStore(directory: string): Database.Database {
  const file = join(directory, STORE_FILE);
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  const database = new Database(file);
  try {
    database.pragma("journal_mode = WAL");
    migrate(database);
    // What is acknowledged from here on also survives a power cut.
    database.pragma("synchronous = FULL");
    database.pragma("foreign_keys = on");
    // What people remove is not to be found in the file, either.
    database.pragma("secure_delete = on");
    const mark = join(directory, STORE_MARK);
    if (!existsSync(mark)) writeFileSync(mark, "");
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

function migrate(database: Database.Database): void {
  const applied = appliedSteps(database);
  if (isNewerStore(applied)) throw newerStoreError();
  // Steps that rebuild a table would otherwise empty the tables that point at it. Within a transaction this
  // setting could not be changed any more.
  database.pragma("foreign_keys = off");
  let { core, app } = applied;
  const apply = (step: MigrationStep, reached: () => number) =>
    database
      .transaction(() => {
        database.exec(step.sql);
        step.applied?.(database);
        const dangling = database.pragma("foreign_key_check") as unknown[];
        if (dangling.length > 0) throw new Error("A migration step left rows that point at nothing");
        database.pragma(`user_version = ${reached()}`);
      })
      .immediate();
  for (const step of CORE_MIGRATIONS.slice(core)) apply(step, () => ++core * 65_536 + app);
  for (const step of APP_MIGRATIONS.slice(app)) apply(step, () => core * 65_536 + ++app);
}
