import type { LifecycleRequest } from "@mivo/shared/runtime/protocol/tools/lifecycle";
import type { Database } from "better-sqlite3";

// To remove what the person has takes several steps. Until all of them are done it is noted here: nothing new begins with
// it, and a daemon that ends in the middle is followed by one that goes on.

type Subject = Pick<LifecycleRequest, "target" | "id">;

const keyOf = ({ target, id }: Subject) => `${target} ${id}`;

export function noteRemoval(database: Database, request: LifecycleRequest): void {
  const insert = database.prepare("INSERT OR REPLACE INTO app_lifecycle (key, intent) VALUES (?, ?)");
  insert.run(keyOf(request), JSON.stringify(request));
}

export function forgetRemoval(database: Database, subject: Subject): void {
  database.prepare("DELETE FROM app_lifecycle WHERE key = ?").run(keyOf(subject));
}

export const notedRemovals = (database: Database): readonly LifecycleRequest[] =>
  database
    .prepare<[], string>("SELECT intent FROM app_lifecycle")
    .pluck()
    .all()
    .map((intent) => JSON.parse(intent));

/** Whether it is gone, or about to be. */
export const isRemoved = (database: Database, subject: Subject): boolean =>
  database
    .prepare<[string, string, string], 0 | 1>(
      `SELECT EXISTS (SELECT 1 FROM app_lifecycle WHERE key = ?)
         OR EXISTS (SELECT 1 FROM app_records WHERE collection = ? AND id = ? AND value_json IS NULL)`,
    )
    .pluck()
    .get(keyOf(subject), `${subject.target}s`, subject.id) === 1;
