import type { EngineId } from "@mivo/shared/records/product-fields";
import type { ModelInfo, ModelsOutput } from "@mivo/shared/runtime/protocol/harness";
import type { Agent } from "./agent";
import { AI_APPS } from "./apps";

/** What an AI app that runs says of its models. */
export function catalogueOf(id: EngineId, agent: Agent): ModelsOutput {
  const { all, effortLevels, effort } = agent.models;
  const efforts = effortLevels.length > 0 && {
    supported_effort_levels: [...effortLevels],
    ...(effort && { default_effort_level: effort }),
  };
  const models = all.map(
    (model): ModelInfo => ({
      ...model,
      ...efforts,
      // An app says it of the model that it runs alone.
      ...(agent.isFast !== null && model.id === agent.model && { supports_fast: true }),
    }),
  );
  return {
    harness: id,
    adapter: id,
    models,
    default_model: agent.model,
    model_switch: all.length > 1,
    capabilities: AI_APPS[id].capabilities.filter((able) => able !== "vision" || agent.takesPictures),
  };
}
