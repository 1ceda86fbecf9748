import { isOpenSessionState, type SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { ModelOptions } from "@mivo/shared/runtime/protocol/model-options";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { rateLimitToast, singleEngineLimitNotice } from "../../engines/apps/rate-limits";
import { doubtUsageLimit } from "../../engines/apps/watch";
import {
  changeSessionModel,
  type ModelChangeStatus,
  modelChangeStatus,
  setModelChecked,
  useModelChange,
} from "../../engines/models/change";
import {
  defaultModelForMode,
  modelBlockedInMode,
  modelName,
  showModelFallback,
} from "../../engines/models/rules";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import { findHarness, getHarnesses } from "../../stores/harnesses";
import { getSessionModels } from "../../stores/models";
import { findChat } from "../../stores/records";
import { getSendQueue, setSendFailure } from "../../stores/send-queue";
import { getSessionStatus } from "../../stores/sessions";
import { showErrorToast, useErrorToast } from "../../ui/toasts";
import { switchChatEngine } from "../delivery/continuation/choose";
import { canChooseChatContinuation } from "../delivery/continuation/rules";
import { states } from "../delivery/continuation/store";
import { resumeChat } from "../delivery/resume";
import { chatMode } from "../delivery/session-options";

interface ModelChip {
  /** The model that answers, or is about to. */
  readonly model: string;
  readonly change: ModelChangeStatus | null;
  readonly changing: boolean;
  /** "" leaves the model to the AI app. */
  readonly choose: (engine: string, model: string, fast?: boolean) => void;
  /** Changes how the model works, and gives what refused that. */
  readonly saveOptions: (options: ModelOptions, model: string) => Promise<RuntimeErrorData | null>;
}

/** The model of a chat's session, and how to go on with another one or with another AI app. */
export function useModelChip(chatId: string, status: SessionStatus, agent: string): ModelChip {
  const i18n = useI18n();
  const change = modelChangeStatus(useModelChange(chatId), status);
  const changing = change?.state === "changing";
  return {
    model: (changing ? change.model : status.model) ?? "",
    change,
    changing,
    choose: useStableCallback((engine, model, fast) => {
      const choose = () => void chooseForChat(chatId, status, engine, model, fast);
      if (engine === status.harness || findHarness(engine)?.routing_reason !== "rate_limited")
        return choose();
      // The chat stays as it is, with all that it waits for.
      const limit = singleEngineLimitNotice(engine, null, getHarnesses());
      const { title, ...toast } = rateLimitToast(i18n, agent, limit);
      showErrorToast(title, { ...toast, retry: () => void doubtUsageLimit(engine).then(choose) });
    }),
    saveOptions: (options, model) => saveForChat(chatId, status, options, model),
  };
}

/** Refusals for want of an AI app and model that can work. */
const APP_FAILURES: ReadonlySet<string | undefined> = new Set([
  "harness_disabled",
  "harness_error",
  "harness_not_installed",
  "login_required",
  "no_harness_available",
]);

export async function chooseForChat(
  chatId: string,
  { session_id, harness, model: current, state }: SessionStatus,
  engine: string,
  model: string,
  fast?: boolean,
): Promise<void> {
  // They are about the one that the chat leaves.
  if (APP_FAILURES.has(getSendQueue(chatId).failure?.code)) setSendFailure(chatId, null);
  const chat = findChat(chatId)?.value;
  const isMoveOpen = canChooseChatContinuation(chat, states.get(chatId));
  const canSwitch = getSessionModels(harness, session_id)?.model_switch === true;
  if (engine !== harness || isMoveOpen || !canSwitch) {
    const mode = chatMode(chat);
    const isBlocked = modelBlockedInMode(engine, model, mode);
    if (isBlocked) showModelFallback(engine, model, mode);
    const wanted = model === "" || isBlocked ? null : model;
    return switchChatEngine(chatId, { harness: engine, model: wanted, ...(fast !== undefined && { fast }) });
  }
  if (model === current && fast === undefined) return;
  // Only a session that takes messages takes another model.
  if (!isOpenSessionState(state) && !(await resumeChat(chatId)).ok) return;
  await changeSessionModel(chatId, session_id, model, fast, (mode) =>
    takeUsualModel(chatId, session_id, harness, model, mode),
  );
}

async function saveForChat(
  chatId: string,
  { session_id, state }: SessionStatus,
  options: ModelOptions,
  model: string,
): Promise<RuntimeErrorData | null> {
  const resumed = isOpenSessionState(state) ? null : await resumeChat(chatId);
  return resumed?.ok === false ? resumed.error : setModelChecked(session_id, model, options);
}

/** The AI app's own choice takes the place of a model that the chat's mode rules out. */
function takeUsualModel(
  chatId: string,
  sessionId: string,
  harness: string,
  model: string,
  mode: SessionMode,
) {
  showModelFallback(harness, model, mode);
  const usual = defaultModelForMode(harness, mode);
  if (usual === null) return void switchChatEngine(chatId, { harness, model: null });
  if (usual !== getSessionStatus(sessionId)?.model) void changeSessionModel(chatId, sessionId, usual);
}

/** Says that a change of the model failed, until another one begins or the person leaves the chat. */
export function useModelFailureNotice({ change, choose }: ModelChip, status: SessionStatus, agent: string) {
  const { text } = useI18n();
  const failed = change?.state === "failed" ? change : null;
  const { harness, model: current, session_id } = status;
  const nameOf = (id: string) => modelName(harness, id, session_id);
  const { model = "", fast, runtimeCode } = failed ?? {};
  useErrorToast(
    failed && JSON.stringify(failed),
    { key: "chat.modelFailed.title", values: { model: nameOf(model) } },
    {
      detail: {
        key: "chat.modelFailed.body",
        values: { agent, current: current ? nameOf(current) : text("engines.modelDefault") },
      },
      retry: () => choose(harness, model, fast),
      ...(runtimeCode && { report: { code: runtimeCode } }),
    },
  );
}
