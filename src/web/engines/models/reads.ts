import type { ModelPicks } from "@mivo/shared/engines/contract";
import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import type { ModelInfo, ModelsOutput } from "@mivo/shared/runtime/protocol/harness";
import { harnessTools } from "@mivo/shared/runtime/protocol/tools/harnesses";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../../hooks/use-store";
import { askApp } from "../apps/ask-app";

/** A question for an AI app's models that has not been answered yet. */
export interface ModelRead {
  readonly client: RuntimeCaller;
  readonly id: string;
  readonly sessionId?: string;
  readonly startedAt: number;
}

const readsStore = createExternalStore<readonly ModelRead[]>([]);

export function useModelReads(): readonly ModelRead[] {
  return useStore(readsStore);
}

interface ModelsWanted {
  readonly sessionId?: string;
  /** Ends the question where nobody waits for the answer any more. */
  readonly signal?: AbortSignal;
}

/** Asks which models an AI app has, or which a session of it may change to. */
export async function listSupportedModels(
  tools: RuntimeCaller,
  harness: string,
  adapter: string | undefined,
  { sessionId, signal }: ModelsWanted = {},
): Promise<RuntimeCallResult<ModelsOutput>> {
  const session = sessionId === undefined ? {} : { sessionId };
  const read: ModelRead = { client: tools, id: harness, ...session, startedAt: Date.now() };
  readsStore.set([...readsStore.getSnapshot(), read]);
  try {
    const args = { harness, ...(sessionId !== undefined && { session_id: sessionId }) };
    const options = { harnessAdapter: adapter, ...(signal && { signal }) };
    return await askApp(() => tools.call(harnessTools.list_supported_models, args, options));
  } finally {
    readsStore.set(readsStore.getSnapshot().filter((other) => other !== read));
  }
}

/** The models that the person switched off. */
export const getModelPicks = (
  tools: RuntimeCaller,
  harness: string,
): Promise<RuntimeCallResult<ModelPicks>> => tools.call(harnessTools.model_picks_get, { harness });

export const setModelPicks = (
  tools: RuntimeCaller,
  harness: string,
  disabledModels: readonly string[],
): Promise<RuntimeCallResult<ModelPicks>> =>
  tools.call(harnessTools.model_picks_set, { harness, disabled_models: disabledModels });

export interface ModelChoices {
  readonly catalogue: ModelsOutput;
  readonly disabled: readonly string[];
}

/** An AI app's models and which of them are switched off. */
export async function readModelChoices(
  tools: RuntimeCaller,
  { id, adapter }: { readonly id: string; readonly adapter: string },
  isCurrent: () => boolean = () => true,
): Promise<RuntimeCallResult<ModelChoices>> {
  const catalogue = await listSupportedModels(tools, id, adapter);
  if (!catalogue.ok) return catalogue;
  if (!isCurrent()) return { ok: false, error: { code: "invalid_state", message: "Model read superseded" } };
  const picks = await getModelPicks(tools, id);
  if (!picks.ok) return picks;
  return { ok: true, data: { catalogue: catalogue.data, disabled: picks.data.disabled_models } };
}

interface ModelGroup {
  /** Who offers the models; null where an AI app has only its maker's. */
  readonly catalogue: string | null;
  readonly models: readonly ModelInfo[];
}

const PROVIDER_NAMES: ReadonlyMap<string, string> = new Map([
  ["openrouter", "OpenRouter"],
  ["opencode", "OpenCode Zen"],
]);

export function groupModelsByProvider(harness: string, models: readonly ModelInfo[]): readonly ModelGroup[] {
  if (harness !== "opencode") return [{ catalogue: null, models }];
  const groups = new Map<string, ModelInfo[]>();
  for (const model of models) {
    const provider = model.id.split("/", 1)[0] ?? model.id;
    const group = groups.get(provider);
    if (group) group.push(model);
    else groups.set(provider, [model]);
  }
  return [...groups].map(([provider, ofProvider]) => ({
    catalogue: PROVIDER_NAMES.get(provider) ?? provider,
    models: ofProvider,
  }));
}

export interface ModelSwitches {
  readonly selected: boolean;
  readonly reasoning: boolean;
  readonly tools: boolean;
  readonly images: boolean;
}

/** Whether a search of the models with these switches on finds the model. */
export function modelMatchesFilter(
  model: ModelInfo,
  disabledIds: readonly string[],
  query: string,
  switches: ModelSwitches,
  appLabel: string,
): boolean {
  const text = [appLabel, model.id, model.name, model.friendly_name ?? ""].join(" ").toLowerCase();
  const can = model.metadata_capabilities;
  return (
    text.includes(query.trim().toLowerCase()) &&
    (!switches.selected || !disabledIds.includes(model.id)) &&
    (!switches.reasoning || can?.reasoning === true) &&
    (!switches.tools || can?.tool_call === true) &&
    (!switches.images || can?.input_modalities.includes("image") === true)
  );
}
