import type { ModelInfo } from "@mivo/shared/runtime/protocol/harness";
import type { I18n } from "../../i18n/use-i18n";

/** Stands between an AI app and its model, where both are named. */
export const MODEL_SEPARATOR = " · ";

/** Which AI app and model do the work; "" leaves the one or the other to Mivo or to the app. */
export function engineModelLabel(
  appName: string,
  engine: string,
  model: string,
  models: readonly Pick<ModelInfo, "id" | "name">[],
  text: I18n["text"],
): string {
  if (engine === "") return text("engines.field.automatic");
  const name =
    model === "" ? text("engines.modelDefault") : models.find(({ id }) => id === model)?.name || model;
  return appName + MODEL_SEPARATOR + name;
}
