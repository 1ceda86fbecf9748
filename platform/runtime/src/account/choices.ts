import type { JsonValue } from "@mivo/shared/values/json";
import type { Database } from "better-sqlite3";
import type { z } from "zod";
import type { OwnCollection, Records } from "../records/records";
import type { Ownership } from "./ownership";

const collectionOf = (scope: string | undefined): OwnCollection => `_choices ${scope ?? ""}`;

/**
 * What people answered and chose on this computer. Each has their own: a yes of one person counts for no other. Without a
 * scope it is about whoever uses the computer now, and what was said while nobody was signed in counts for everybody.
 */
export interface Choices {
  /** Null where the person has said nothing that this version can read. */
  get<Value>(name: string, schema: z.ZodType<Value>, scope?: string): Value | null;
  put(name: string, value: JsonValue, scope?: string): void;
  forget(name: string, scope?: string): void;
  /** Whether anybody has said something. */
  isKnown(name: string): boolean;
}

export function createChoices(
  database: Database,
  records: Records,
  { scope: current }: Pick<Ownership, "scope">,
): Choices {
  const find = database
    .prepare<[string], number>(
      "SELECT 1 FROM app_records WHERE id = ? AND collection GLOB '_choices *' AND value_json IS NOT NULL LIMIT 1",
    )
    .pluck();
  return {
    get(name, schema, scope = current()) {
      const said = records.own(collectionOf(scope), name, schema);
      return (said ?? records.own(collectionOf(undefined), name, schema))?.value ?? null;
    },
    put: (name, value, scope = current()) => void records.put(collectionOf(scope), name, value),
    forget: (name, scope = current()) => void records.remove(collectionOf(scope), name),
    isKnown: (name) => find.get(name) !== undefined,
  };
}
