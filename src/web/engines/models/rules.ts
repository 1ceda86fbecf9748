import { instructionText } from "@mivo/shared/i18n/messages/instructions";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { getTextLocale } from "../../i18n/store";
import { findHarness } from "../../stores/harnesses";
import { getModelCatalogues, getSessionModels } from "../../stores/models";
import { pushToast } from "../../ui/toasts";

// Some models cannot judge for themselves when to ask, so they only run where nobody asks.

/** At the beginning of a name, or behind the provider that it comes from. */
const OLD_HAIKU = /(?:^|[.:/])claude-3[-.].*haiku/;
const HAIKU = /(?:^|[.:/])claude-haiku-(\d+)(?:-(\d{1,2})(?!\d))?/;

/** Whether a model of this family of AI apps runs in the mode that asks when needed. */
export function runsInAutoMode(adapter: string, model: string): boolean {
  if (adapter !== "claude") return true;
  const name = model.toLowerCase();
  if (OLD_HAIKU.test(name)) return false;
  const version = HAIKU.exec(name);
  if (!version) return true;
  const [major, minor] = [Number(version[1]), Number(version[2] ?? 0)];
  return major > 5 || (major === 5 && minor >= 5);
}

const catalogueOf = (harness: string) => getModelCatalogues().byHarness.get(harness);

const findModel = (harness: string, model: string) =>
  catalogueOf(harness)?.models.find(({ id }) => id === model);

/** What the person knows the model by; an AI app may have it in one session alone. */
export const modelName = (harness: string, model: string, sessionId = ""): string =>
  getSessionModels(harness, sessionId)?.models.find(({ id }) => id === model)?.name || model;

export function modelBlockedInMode(
  harness: string,
  model: string | null | undefined,
  mode: SessionMode,
): boolean {
  if (mode !== "auto" || !model) return false;
  const adapter = catalogueOf(harness)?.adapter ?? findHarness(harness)?.adapter;
  return adapter !== undefined && !runsInAutoMode(adapter, findModel(harness, model)?.resolvedModel ?? model);
}

/** The AI app's own choice, where that can run in the mode. */
export function defaultModelForMode(harness: string, mode: SessionMode): string | null {
  const model = catalogueOf(harness)?.default_model ?? null;
  return modelBlockedInMode(harness, model, mode) ? null : model;
}

/** Whether the Runtime refused the model because of the mode. */
export const isModelModeRefusal = (
  { code, details }: RuntimeErrorData,
  harness: string,
  model: string,
  mode: SessionMode,
): boolean =>
  code === "invalid_params" &&
  details?.harness === harness &&
  details.model === model &&
  modelBlockedInMode(harness, model, mode);

/** Says that another model is taken, because this one cannot run in the mode. */
export function showModelFallback(harness: string, model: string, mode: SessionMode): void {
  const values = {
    model: modelName(harness, model),
    mode: instructionText(`chat.mode.${mode}`, getTextLocale()),
  };
  pushToast({ tone: "info", title: { key: "chat.modelFallback", values } });
}
