import { type ModelPicks, ModelPicksSchema } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { type ModelsOutput, ModelsOutputSchema } from "@mivo/shared/runtime/protocol/harness";
import { parseJson } from "@mivo/shared/values/json";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import type { Probe } from "./probe";

/** From before each person had their own: these count for everybody who has none. */
const OLD_PICKS = "_model_picks";
const picksOf = (id: EngineId) => `models ${id}`;
/** Makers add models without a new version of their app. */
const KEPT_MS = 24 * 3_600_000;
const KnownModelsSchema = z.object({ at: z.number(), output: ModelsOutputSchema });

const fingerprintOf = ({ path, version }: Probe) => JSON.stringify([path, version]);

/** The models that the AI apps have told of, and those of them that the person has switched off. */
export function createKnownModels({ choices, database, records, now }: RuntimeContext) {
  const select = database.prepare<[string, string], { value_json: string }>(
    "SELECT value_json FROM harness_results WHERE harness_id = ? AND kind = 'models' AND fingerprint = ?",
  );
  const remove = database.prepare("DELETE FROM harness_results WHERE harness_id = ? AND kind = 'models'");
  const store = database.prepare(
    `INSERT INTO harness_results (harness_id, kind, fingerprint, value_json) VALUES (?, 'models', ?, ?)
     ON CONFLICT DO UPDATE SET fingerprint = excluded.fingerprint, value_json = excluded.value_json`,
  );

  function known(id: EngineId, found: Probe) {
    const text = select.get(id, fingerprintOf(found))?.value_json;
    const kept = KnownModelsSchema.safeParse(parseJson(text ?? "")).data;
    return kept && { output: kept.output, isOld: now() - kept.at >= KEPT_MS };
  }

  const picks = (id: EngineId): ModelPicks =>
    choices.get(picksOf(id), ModelPicksSchema) ??
    records.own(OLD_PICKS, id, ModelPicksSchema)?.value ?? { harness: id, disabled_models: [] };

  return {
    known,
    keep(id: EngineId, found: Probe, output: ModelsOutput): void {
      store.run(id, fingerprintOf(found), JSON.stringify({ at: now(), output }));
    },
    drop: (id: EngineId) => void remove.run(id),
    picks,
    pick: (id: EngineId, picked: ModelPicks) => choices.put(picksOf(id), picked),
    /** The person has switched off every model that the app has. */
    areOff(id: EngineId, found: Probe): boolean {
      const { disabled_models: off } = picks(id);
      const models = off.length > 0 ? (known(id, found)?.output.models ?? []) : [];
      return models.length > 0 && models.every((model) => off.includes(model.id));
    },
  };
}
