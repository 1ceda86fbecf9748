import type { Coworker } from "@mivo/shared/records/coworker";
import type { ModelOptions } from "@mivo/shared/runtime/protocol/model-options";
import { useEffect, useMemo, useState } from "react";
import { aiAppName } from "../engines/apps/names";
import { type EngineEligibility, useEngineEligibility } from "../engines/eligibility";
import type { EngineChoice } from "../engines/engine-menu";
import { modelBlockedInMode, showModelFallback } from "../engines/models/rules";
import type { I18n } from "../i18n/use-i18n";
import { useModelCatalogues } from "../stores/models";
import { useSettings } from "../stores/records";

interface ChatEngine extends Required<EngineChoice> {
  /** How the model is to run. */
  readonly options: ModelOptions;
  /** The person themself named the AI app. */
  readonly picked: boolean;
}

export interface NewChatEngine extends ChatEngine {
  /** What the person knows the coworker's usual model by; null for none. */
  readonly usualModelName: string | null;
  readonly engines: EngineEligibility;
  readonly chooseModel: (engine: string, model: string) => void;
  readonly setModelOptions: (options: ModelOptions) => void;
}

/** Whoever picks an AI app whose quota comes back at a known time has their message wait for that. */
function allowKnownWait(engines: EngineEligibility, picked: boolean): EngineEligibility {
  const waits = picked && engines.limit !== null && engines.limit.resetsAt !== null;
  return waits ? { ...engines, reason: null, limit: null } : engines;
}

/** The AI app and model of one new chat. It begins with what the coworker usually works with. */
export function useNewChatEngine({ engine, model }: Pick<Coworker, "engine" | "model">): NewChatEngine {
  const { default_mode: mode } = useSettings();
  // They tell which models are the ones that cannot run in the mode.
  const { byHarness } = useModelCatalogues();
  const [own, setChosen] = useState<ChatEngine | null>(null);
  const chosen = useMemo(
    () =>
      own ?? {
        engine: engine ?? "",
        model: model ?? "",
        automaticModel: false,
        options: {},
        picked: false,
      },
    [own, engine, model],
  );
  const isBlocked = modelBlockedInMode(chosen.engine, chosen.model, mode);
  const fitted = isBlocked ? { ...chosen, model: "", automaticModel: true, options: {} } : chosen;
  useEffect(() => {
    if (!isBlocked) return;
    showModelFallback(chosen.engine, chosen.model, mode);
    setChosen({ ...chosen, model: "", automaticModel: true, options: {} });
  }, [isBlocked, chosen, mode]);
  const engines = useEngineEligibility(fitted.engine, true);
  const usual = byHarness.get(engine ?? "")?.models.find(({ id }) => id === model);
  return {
    ...fitted,
    usualModelName: usual?.name || model,
    engines: allowKnownWait(engines, fitted.picked),
    chooseModel(nextEngine, nextModel) {
      const isSame = nextEngine === fitted.engine && nextModel === fitted.model;
      const picked = nextEngine !== "";
      setChosen(
        isSame
          ? { ...fitted, picked }
          : { engine: nextEngine, model: nextModel, automaticModel: false, options: {}, picked },
      );
    },
    setModelOptions: (options) => setChosen({ ...fitted, options }),
  };
}

/** Tells for how long the choice holds, and what the coworker works with otherwise. */
export function engineNote(
  text: I18n["text"],
  { name, engine }: Pick<Coworker, "name" | "engine">,
  modelName: string | null,
): string {
  if (!engine) return text("newChat.direct.routedNote", { agent: name });
  const values = { agent: name, engine: aiAppName(engine) };
  return modelName === null
    ? text("newChat.direct.note", values)
    : text("newChat.direct.noteWithModel", { ...values, model: modelName });
}
