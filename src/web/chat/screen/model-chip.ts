import { isOpenSessionState, type SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { useEffect } from "react";
import {
  changeSessionModel,
  type ModelChangeStatus,
  modelChangeStatus,
  useModelChange,
} from "../../engines/models/change";
import { defaultModelForMode, modelName, showModelFallback } from "../../engines/models/rules";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import { useModelCatalogues } from "../../stores/models";
import { getSessionStatus } from "../../stores/sessions";
import { dismissToast, showErrorToast } from "../../ui/toasts";
import { resumeChat } from "../delivery/resume";

export interface ModelChip {
  /** The model that answers, or is about to. */
  readonly model: string;
  readonly change: ModelChangeStatus | null;
  readonly changing: boolean;
  /** The AI app can go on with another model. */
  readonly canChoose: boolean;
  readonly choose: (model: string, fast?: boolean) => void;
}

/** The model of a chat's session, and how to change it. */
export function useModelChip(chatId: string, status: SessionStatus): ModelChip {
  const request = useModelChange(chatId);
  const catalogue = useModelCatalogues().byHarness.get(status.harness);
  const change = modelChangeStatus(request, status);
  const changing = change?.state === "changing";

  /** The AI app's own choice takes the place of a model that the chat's mode rules out. */
  const fallBack = (model: string) => (mode: SessionMode) => {
    const { harness, session_id, model: current } = getSessionStatus(status.session_id) ?? status;
    showModelFallback(harness, model, mode);
    const usual = defaultModelForMode(harness, mode);
    if (usual !== null && usual !== current) void changeSessionModel(chatId, session_id, usual);
  };
  const choose = useStableCallback(async (model: string, fast?: boolean) => {
    // Only a session that takes messages takes another model.
    if (!isOpenSessionState(status.state) && !(await resumeChat(chatId)).ok) return;
    await changeSessionModel(chatId, status.session_id, model, fast, fallBack(model));
  });
  return {
    model: (changing ? change.model : status.model) ?? "",
    change,
    changing,
    canChoose: catalogue?.model_switch === true && !changing,
    choose: (model, fast) => void choose(model, fast),
  };
}

/** Says that a change of the model failed, until another one begins or the person leaves the chat. */
export function useModelFailureNotice({ change, choose }: ModelChip, status: SessionStatus, agent: string) {
  const { text } = useI18n();
  const failed = change?.state === "failed" ? change : null;
  const show = useStableCallback(({ model, fast, runtimeCode }: ModelChangeStatus) => {
    const { harness, model: current } = status;
    return showErrorToast(
      { key: "chat.modelFailed.title", values: { model: modelName(harness, model) } },
      {
        detail: {
          key: "chat.modelFailed.body",
          values: { agent, current: current ? modelName(harness, current) : text("engines.modelDefault") },
        },
        retry: () => choose(model, fast),
        ...(runtimeCode && { report: { code: runtimeCode } }),
      },
    );
  });
  const key = failed && JSON.stringify(failed);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key says whether it is another failure.
  useEffect(() => {
    if (!failed) return;
    const toast = show(failed);
    return () => dismissToast(toast);
  }, [key, show]);
}
