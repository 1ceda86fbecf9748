import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { ModelsOutput } from "@mivo/shared/runtime/protocol/harness";
import { createExternalStore, setStoreEntry } from "@mivo/shared/stores/external-store";
import { useStore, useStoreSelector } from "../hooks/use-store";
import { onAppDataReset } from "./lifecycle";

/** The models of each AI app, and why reading them failed, by the app's id. */
interface ModelCatalogues {
  readonly byHarness: ReadonlyMap<string, ModelsOutput>;
  readonly errors: ReadonlyMap<string, RuntimeErrorData>;
}

const NO_CATALOGUES: ModelCatalogues = { byHarness: new Map(), errors: new Map() };

const modelCatalogueStore = createExternalStore(NO_CATALOGUES);
/** By AI app: the ids of the models that the person switched off. */
const disabledModelsStore = createExternalStore<ReadonlyMap<string, readonly string[]>>(new Map());

/** By session: the models that it can change to, which a folder's own settings may widen or narrow. */
const sessionModelsStore = createExternalStore<ReadonlyMap<string, ModelsOutput>>(new Map());

onAppDataReset(resetModels);

export function setModelCatalogue(catalogue: ModelsOutput): void {
  const { byHarness, errors } = getModelCatalogues();
  modelCatalogueStore.set({
    byHarness: new Map([...byHarness, [catalogue.harness, catalogue]]),
    errors: new Map([...errors].filter(([id]) => id !== catalogue.harness)),
  });
}

/** Keeps the models read earlier. */
export function setModelCatalogueError(harnessId: string, error: RuntimeErrorData): void {
  const catalogues = getModelCatalogues();
  modelCatalogueStore.set({ ...catalogues, errors: new Map([...catalogues.errors, [harnessId, error]]) });
}

/** Drops the errors of all other AI apps. */
export function keepModelCatalogueErrors(harnessIds: readonly string[]): void {
  const catalogues = getModelCatalogues();
  const kept = [...catalogues.errors].filter(([id]) => harnessIds.includes(id));
  if (kept.length < catalogues.errors.size) modelCatalogueStore.set({ ...catalogues, errors: new Map(kept) });
}

export const getModelCatalogues = modelCatalogueStore.getSnapshot;

export function useModelCatalogues(): ModelCatalogues {
  return useStore(modelCatalogueStore);
}

export function setSessionModels(sessionId: string, catalogue: ModelsOutput): void {
  setStoreEntry(sessionModelsStore, sessionId, catalogue);
}

const ownOrUsual = (own: ModelsOutput | undefined, usual: ModelCatalogues, harness: string) =>
  own?.harness === harness ? own : usual.byHarness.get(harness);

/** What is known of the models that a session of the AI app can change to. */
export const getSessionModels = (harness: string, sessionId: string): ModelsOutput | undefined =>
  ownOrUsual(sessionModelsStore.getSnapshot().get(sessionId), getModelCatalogues(), harness);

/** The same; without a session, the models that the AI app has everywhere. */
export function useSessionModels(harness: string, sessionId: string | null): ModelsOutput | undefined {
  const own = useStoreSelector(sessionModelsStore, (known) => known.get(sessionId ?? ""));
  return ownOrUsual(own, useModelCatalogues(), harness);
}

export function setDisabledModels(harnessId: string, modelIds: readonly string[]): void {
  setStoreEntry(disabledModelsStore, harnessId, modelIds);
}

export const getDisabledModels = (harnessId: string): readonly string[] | undefined =>
  disabledModelsStore.getSnapshot().get(harnessId);

export function useDisabledModels(): ReadonlyMap<string, readonly string[]> {
  return useStore(disabledModelsStore);
}

export function resetModels(): void {
  disabledModelsStore.set(new Map());
  sessionModelsStore.set(new Map());
  modelCatalogueStore.set(NO_CATALOGUES);
}
