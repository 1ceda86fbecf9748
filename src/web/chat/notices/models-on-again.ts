import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";

interface ModelFacts {
  readonly harnesses: readonly Pick<Harness, "id" | "models_off">[];
  /** By AI app: the models that the person has turned off. */
  readonly disabled: ReadonlyMap<string, readonly string[]>;
  /** The chat's. */
  readonly model: string | null | undefined;
}

/** Whether a message was refused for models that the person has turned on again. */
export function areModelsOnAgain(
  failure: RuntimeErrorData | null,
  { harnesses, disabled, model }: ModelFacts,
): boolean {
  const { harness, reason } = failure?.details ?? {};
  if (reason === "models_disabled") return !harnesses.find(({ id }) => id === harness)?.models_off;
  return reason === "model_disabled" && !disabled.get(String(harness))?.includes(model ?? "");
}
