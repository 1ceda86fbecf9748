import type { Coworker } from "@mivo/shared/records/coworker";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { ModelOptions } from "@mivo/shared/runtime/protocol/model-options";
import { useEffect } from "react";
import { aiAppName } from "../engines/apps/names";
import { type EngineEligibility, useEngineEligibility } from "../engines/eligibility";
import type { EngineChoice } from "../engines/engine-menu";
import { modelBlockedInMode, showModelFallback } from "../engines/models/rules";
import type { I18n } from "../i18n/use-i18n";
import type { Draft } from "../stores/draft";
import { setDraftDestination, useDraftDestination } from "../stores/drafts";
import { useModelCatalogues } from "../stores/models";
import { useSettings } from "../stores/records";

/** What a chat begins with. */
interface ChatEngine extends Required<EngineChoice> {
  /** How the model is to run. */
  readonly options: ModelOptions;
}

export interface NewChatEngine extends ChatEngine {
  /** What the person knows the coworker's usual model by; null for none. */
  readonly usualModelName: string | null;
  readonly engines: EngineEligibility;
  readonly chooseModel: (engine: string, model: string) => void;
  readonly setModelOptions: (options: ModelOptions) => void;
}

type UsualEngine = Pick<Coworker, "engine" | "model">;

function wantedEngine({ engine, model }: UsualEngine, destination: Draft["destination"]): ChatEngine {
  const { app } = destination ?? {};
  const { engine: chosen = engine ?? "", model: chosenModel = model ?? "", ...options } = app ?? {};
  return { engine: chosen, model: chosenModel, automaticModel: false, options };
}

/** What was chosen for a new chat, and otherwise what its coworker usually works with, as far as that can run in the mode. */
export function chatEngine(
  usual: UsualEngine,
  destination: Draft["destination"],
  mode: SessionMode,
): ChatEngine {
  const wanted = wantedEngine(usual, destination);
  return modelBlockedInMode(wanted.engine, wanted.model, mode)
    ? { engine: wanted.engine, model: "", automaticModel: true, options: {} }
    : wanted;
}

/** Whoever picks an AI app whose quota comes back at a known time has their message wait for that. */
function allowKnownWait(engines: EngineEligibility, isPicked: boolean): EngineEligibility {
  const waits = isPicked && engines.limit !== null && engines.limit.resetsAt !== null;
  return waits ? { ...engines, reason: null, limit: null } : engines;
}

/** The AI app and model of the chat that a draft begins, or a message that was sent from there. */
export function useNewChatEngine(usual: UsualEngine, draftId: string): NewChatEngine {
  const { default_mode: mode } = useSettings();
  // They tell which models are the ones that cannot run in the mode.
  const { byHarness } = useModelCatalogues();
  const destination = useDraftDestination(draftId);
  const { engine, model } = wantedEngine(usual, destination);
  const chosen = chatEngine(usual, destination, mode);
  const isBlocked = chosen.automaticModel;
  useEffect(() => {
    if (isBlocked) showModelFallback(engine, model, mode);
  }, [isBlocked, engine, model, mode]);
  const engines = useEngineEligibility(chosen.engine, true);
  const usualModel = byHarness.get(usual.engine ?? "")?.models.find(({ id }) => id === usual.model);
  return {
    ...chosen,
    usualModelName: usualModel?.name || usual.model,
    engines: allowKnownWait(engines, Boolean(destination?.app?.engine)),
    chooseModel(nextEngine, nextModel) {
      const isSame = nextEngine === chosen.engine && nextModel === chosen.model;
      const app = { ...(isSame && chosen.options), engine: nextEngine, model: nextModel };
      setDraftDestination(draftId, { app });
    },
    setModelOptions: (options) =>
      setDraftDestination(draftId, { app: { ...options, engine: chosen.engine, model: chosen.model } }),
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
