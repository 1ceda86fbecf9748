import type { EngineId } from "@mivo/shared/records/product-fields";
import type { ModelInfo } from "@mivo/shared/runtime/protocol/harness";
import type { ModelEntry } from "./entries";
import { groupModelsByProvider, modelMatchesFilter } from "./reads";

/** Models that the person switches together. */
export interface ModelChange {
  readonly engine: EngineId;
  readonly ids: readonly string[];
  readonly on: boolean;
}

export interface ModelFilter {
  readonly query: string;
  /** Leaves out the models that are off. */
  readonly onOnly: boolean;
}

interface ModelGroupItem {
  readonly kind: "group";
  readonly engine: EngineId;
  readonly app: string;
  /** Who offers the models; null where the app has only its maker's. */
  readonly catalogue: string | null;
  /** Of all models in the group, found or not. */
  readonly on: number;
  readonly total: number;
  /** The models that were found. */
  readonly ids: readonly string[];
}

interface ModelItem {
  readonly kind: "model";
  readonly engine: EngineId;
  readonly model: ModelInfo;
  readonly on: boolean;
}

export type ModelListItem = ModelGroupItem | ModelItem;

/** The models that match, below a heading for each group that has any. */
export function modelListItems(
  entries: readonly ModelEntry[],
  { query, onOnly }: ModelFilter,
): readonly ModelListItem[] {
  const switches = { selected: onOnly, reasoning: false, tools: false, images: false };
  return entries.flatMap(({ id: engine, name: app, data }) => {
    if (!data) return [];
    const { catalogue, disabled } = data;
    return groupModelsByProvider(engine, catalogue.models).flatMap((group): readonly ModelListItem[] => {
      const label = `${app} ${group.catalogue ?? ""}`;
      const found = group.models.filter((model) =>
        modelMatchesFilter(model, disabled, query, switches, label),
      );
      if (found.length === 0) return [];
      const isOn = ({ id }: ModelInfo) => !disabled.includes(id);
      return [
        {
          kind: "group",
          engine,
          app,
          catalogue: group.catalogue,
          on: group.models.filter(isOn).length,
          total: group.models.length,
          ids: found.map(({ id }) => id),
        },
        ...found.map((model) => ({ kind: "model", engine, model, on: isOn(model) }) as const),
      ];
    });
  });
}

/** The ids of the models that are off after a change; those that stay off keep their order. */
export function disabledAfter(disabled: readonly string[], { ids, on }: ModelChange): readonly string[] {
  if (on) return disabled.filter((id) => !ids.includes(id));
  return [...disabled, ...ids.filter((id) => !disabled.includes(id))];
}
