import type { Coworker } from "@mivo/shared/records/coworker";
import { useEffect, useState } from "react";
import type { EngineChoice } from "../engines/engine-menu";
import { modelBlockedInMode, showModelFallback } from "../engines/models/rules";
import { useModelCatalogues } from "../stores/models";
import { useSettings } from "../stores/records";

/** The AI app and model of one new chat. It begins with what the coworker usually works with. */
export function useNewChatEngine({ engine, model }: Pick<Coworker, "engine" | "model">) {
  const { default_mode: mode } = useSettings();
  // They tell which models are the ones that cannot run in the mode.
  useModelCatalogues();
  const [chosen, setChosen] = useState<Required<EngineChoice>>({
    engine: engine ?? "",
    model: model ?? "",
    automaticModel: false,
  });
  const isBlocked = modelBlockedInMode(chosen.engine, chosen.model, mode);
  const fitted = isBlocked ? { ...chosen, model: "", automaticModel: true } : chosen;
  useEffect(() => {
    if (!isBlocked) return;
    showModelFallback(chosen.engine, chosen.model, mode);
    setChosen({ ...chosen, model: "", automaticModel: true });
  }, [isBlocked, chosen, mode]);
  const chooseModel = (nextEngine: string, nextModel: string) =>
    setChosen({ engine: nextEngine, model: nextModel, automaticModel: false });
  return { ...fitted, chooseModel };
}
