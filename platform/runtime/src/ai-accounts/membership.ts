import type { EngineId } from "@mivo/shared/records/product-fields";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import type { Database } from "better-sqlite3";
import { z } from "zod";
import type { Records } from "../records/records";

/**
 * Which AI apps belong to which accounts of this computer. An account begins with all that it finds ready to work; from
 * then on only the person adds and removes.
 */
export interface Membership {
  /** The app as the account sees it. */
  describe(scope: string, harness: Harness): Harness;
  set(scope: string, id: EngineId, isAdded: boolean): void;
  /** Whether the person's coworkers may work through it; without a choice of theirs they may through every app. */
  isChosen(scope: string, id: string): boolean;
  /** Whether the person has removed the app from the account. */
  isRemoved(scope: string, id: string): boolean;
  /** The other accounts that have the app. */
  others(scope: string, id: EngineId): readonly string[];
}

/** What cannot be read may have been a no. */
const AddedSchema = z.record(z.string(), z.boolean().catch(false));

/** A plan that is used up comes back by itself, and models that are off can be turned on again. */
const isReady = ({ routing_reason }: Harness): boolean =>
  ["eligible", "rate_limited", "not_selected"].includes(routing_reason);

export function createMembership(database: Database, records: Pick<Records, "settings">): Membership {
  const selectAll = database.prepare<[], { owner: string; added_json: string }>(
    "SELECT owner, added_json FROM app_harness_membership ORDER BY owner",
  );
  const select = database
    .prepare<[string], string>("SELECT added_json FROM app_harness_membership WHERE owner = ?")
    .pluck();
  const store = database.prepare(
    `INSERT INTO app_harness_membership (owner, added_json) VALUES (?, json_object(?, json(?)))
     ON CONFLICT DO UPDATE SET added_json = json_patch(added_json, excluded.added_json)`,
  );

  const isChosen: Membership["isChosen"] = (scope, id) => {
    const engines = records.settings(scope)?.engines ?? null;
    return engines === null || engines.some((engine) => engine === id);
  };
  const read = (text: string | undefined) => AddedSchema.parse(JSON.parse(text ?? "{}"));
  const set: Membership["set"] = (scope, id, isAdded) => void store.run(scope, id, String(isAdded));

  return {
    set,
    isChosen,
    isRemoved: (scope, id) => read(select.get(scope))[id] === false,
    describe(scope, harness) {
      const known = read(select.get(scope))[harness.id];
      const added = known ?? isReady(harness);
      // One that is ready now stays when it is signed out later.
      if (known === undefined && added) set(scope, harness.id as EngineId, true);
      // Of one that the person removed, nobody is to say what it lacks.
      const isLeftOut = known === false || (!(added && isChosen(scope, harness.id)) && isReady(harness));
      return { ...harness, added, ...(isLeftOut && { routing_reason: "not_selected" as const }) };
    },
    others: (scope, id) =>
      selectAll
        .all()
        .filter(({ owner, added_json }) => owner !== scope && read(added_json)[id] === true)
        .map(({ owner }) => owner),
  };
}
