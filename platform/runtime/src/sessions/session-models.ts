import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { ModelsOutput } from "@mivo/shared/runtime/protocol/harness";
import type { Agent } from "../harness/agent";
import { catalogueOf } from "../harness/catalogue";
import type { Harnesses } from "../harness/harnesses";
import type { SessionRow } from "./store";

const idsIn = ({ models }: ModelsOutput) => models.map(({ id }) => id).join("\n");

/** Reads the models that a session can change to. A folder's own settings may give its AI app others than elsewhere. */
export function createSessionModels(harnesses: () => Harnesses) {
  /** Those that are not the app's usual ones, for the time when it does not run. */
  const own = new Map<string, ModelsOutput>();

  return async ({ id, harness_id }: SessionRow, agent: Agent | null): Promise<ModelsOutput> => {
    const usual = await harnesses().models(harness_id);
    if (agent) {
      const told = catalogueOf(EngineIdSchema.parse(harness_id), agent);
      // The session may have been given another model than the one that the app takes by itself.
      const isThere = told.models.some((model) => model.id === usual.default_model);
      own.set(id, { ...told, default_model: isThere ? usual.default_model : null });
    }
    const known = own.get(id);
    if (known?.harness !== harness_id) return usual;
    if (idsIn(known) === idsIn(usual)) own.delete(id);
    return known;
  };
}
