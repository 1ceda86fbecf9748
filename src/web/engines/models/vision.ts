import type { Harness, ModelInfo, ModelsOutput } from "@mivo/shared/runtime/protocol/harness";

/** A model that sees pictures. */
interface VisionModel {
  readonly engine: string;
  readonly model: string;
  readonly name: string;
}

/** A model that does not say what it can do can do what its AI app can. */
const hasVision = (model: ModelInfo | undefined, { capabilities }: Pick<ModelsOutput, "capabilities">) =>
  (model?.capabilities ?? capabilities).includes("vision");

/** Whether the model sees pictures. Of an AI app that nobody knows it is taken for granted. */
export const seesImages = (catalogue: ModelsOutput | undefined, model: string | null): boolean =>
  !catalogue ||
  hasVision(
    catalogue.models.find(({ id }) => id === model),
    catalogue,
  );

/** The models that see pictures, of the AI apps that can work now. */
export const visionModels = (
  engines: readonly Pick<Harness, "id" | "routing_reason" | "capabilities">[],
  catalogues: ReadonlyMap<string, ModelsOutput>,
  /** The AI apps that the person works with; null for all. */
  allowed: readonly string[] | null,
): readonly VisionModel[] =>
  engines.flatMap(({ id, routing_reason, capabilities }) => {
    const catalogue = catalogues.get(id);
    const isAble = routing_reason === "eligible" && capabilities.includes("vision");
    if (!catalogue || !isAble || (allowed && !allowed.includes(id))) return [];
    return catalogue.models
      .filter((model) => hasVision(model, catalogue))
      .map((model) => ({ engine: id, model: model.id, name: model.name || model.id }));
  });
