/*
 * Follows a chat's switch to another model. `changeSessionModel` starts `runChange`, which checks
 * the mode, stores the request as "calling", calls the Runtime and marks the request "sent" or
 * "failed". `modelChangeStatus` merges the request with the session's status into what can be
 * shown, and a listener on session statuses drops sent requests once they are settled. Requests
 * are kept in a store and running changes in a map of promises, both by chat; a newer change
 * replaces the older one, whose late answer is ignored.
 */
import type { RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { ModelOptions } from "@mivo/shared/runtime/protocol/model-options";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { createExternalStore, setStoreEntry } from "@mivo/shared/stores/external-store";
import { useStoreSelector } from "../../hooks/use-store";
import { currentRuntime } from "../../stores/current-runtime";
import { onAppDataReset } from "../../stores/lifecycle";
import { getSessionStatus, subscribeSessionStatuses } from "../../stores/sessions";
import { holdUpMessages } from "../../stores/stops";
import { isModelModeRefusal, modelBlockedInMode, showModelFallback } from "./rules";

// Another model for a chat, from the moment the person wants it until its session runs it.

export interface ModelChangeRequest {
  readonly model: string;
  /**
   * Undefined asks for no change of speed: it is not sent, and `modelChangeStatus` does not wait
   * for it.
   */
  readonly fast?: boolean | undefined;
  readonly sessionId: string;
  /** "sent": the Runtime has taken it. */
  readonly state: "calling" | "sent" | "failed";
  /**
   * Tells a chat's newest change from an earlier one, even for the same model.
   */
  readonly requestId: string;
  /**
   * Stays undefined on a failure without a connection, as there is no error to take it from.
   */
  readonly runtimeCode?: RuntimeErrorData["code"] | undefined;
}

export interface ModelChangeStatus {
  readonly model: string;
  readonly state: "changing" | "failed";
  readonly fast?: boolean | undefined;
  readonly runtimeCode?: RuntimeErrorData["code"] | undefined;
}

type ChangingSession = Pick<SessionStatus, "session_id" | "model" | "fast" | "model_change">;

/** By chat. */
const modelChangeStore = createExternalStore<ReadonlyMap<string, ModelChangeRequest>>(new Map());
const modelChangesInFlight = new Map<string, Promise<void>>();

// A call still open at the reset finds its request gone when it returns, so `runChange` writes
// nothing back.
onAppDataReset(() => {
  modelChangeStore.set(new Map());
  modelChangesInFlight.clear();
});

export const modelChangeOf = (chatId: string): ModelChangeRequest | null =>
  modelChangeStore.getSnapshot().get(chatId) ?? null;

export const useModelChange = (chatId: string): ModelChangeRequest | null =>
  useStoreSelector(modelChangeStore, (known) => known.get(chatId) ?? null);

const setModelChange = (chatId: string, request: ModelChangeRequest) =>
  setStoreEntry(modelChangeStore, chatId, request);

const keepModelChanges = (isKept: (chatId: string, request: ModelChangeRequest) => boolean) => {
  const known = modelChangeStore.getSnapshot();
  const kept = new Map([...known].filter(([chatId, request]) => isKept(chatId, request)));
  // Filtering can only shrink the map, so equal sizes mean no change, and the store's listeners
  // are left alone.
  if (kept.size < known.size) modelChangeStore.set(kept);
};

export const clearModelChange = (chatId: string): void => keepModelChanges((id) => id !== chatId);

/** How far a session has come with another model; null when none is under way. */
export function modelChangeStatus(
  given: ModelChangeRequest | null,
  { session_id, model, fast = false, model_change: change }: ChangingSession,
): ModelChangeStatus | null {
  const request = given?.sessionId === session_id ? given : null;
  // An open call comes before anything the session reports, which may still be about an older
  // change.
  if (request?.state === "calling") return { model: request.model, state: "changing" };
  if (request?.state === "failed")
    return {
      model: request.model,
      state: "failed",
      fast: request.fast,
      runtimeCode: request.runtimeCode,
    };
  if (change) {
    // A change that names the running model only sets options: with "old" running, a change to
    // "old" with `fast` true gives null.
    const isOnlyOptions =
      change.model === model &&
      [change.effort_level, change.context_size, change.fast].some((option) => option !== undefined);
    if (isOnlyOptions) return null;
    // The request is the newer wish: "new" was sent while the session still reports "other", so
    // "new" shows as changing.
    if (request && request.model !== change.model) return { model: request.model, state: "changing" };
    const state = change.state === "pending" ? "changing" : "failed";
    return { model: change.model, state, fast: change.fast };
  }
  // The speed counts only if it was asked for. With the model in place but `fast` true still
  // missing, the change goes on.
  const isSettled =
    !request || (request.model === model && (request.fast === undefined || request.fast === fast));
  return isSettled ? null : { model: request.model, state: "changing" };
}

subscribeSessionStatuses(() => {
  keepModelChanges((_, request) => {
    // Only "sent" requests are dropped here: `runChange` still needs a "calling" one, and a
    // failure has to stay visible. A session without a status keeps its request too.
    const status = getSessionStatus(request.sessionId);
    return (
      request.state !== "sent" ||
      status?.model !== request.model ||
      modelChangeStatus(request, status) !== null
    );
  });
});

/** What can change while a session goes on. */
type SessionModelOptions = Pick<ModelOptions, "effort_level" | "fast">;

/** Null without a connection. */
export async function setSessionModel(
  sessionId: string,
  model: string,
  { fast, effort_level }: SessionModelOptions = {},
  deferRefusalReport?: (error: RuntimeErrorData) => boolean,
): Promise<RuntimeCallResult<object> | null> {
  const client = currentRuntime();
  if (!client) return null;
  const args = {
    session_id: sessionId,
    model,
    ...(effort_level !== undefined && { effort_level }),
    ...(fast !== undefined && { fast }),
  };
  return client.call(sessionTools.set_model, args, deferRefusalReport && { deferRefusalReport });
}

/** Changes the model or how it works, and gives what refused that. */
export async function setModelChecked(
  sessionId: string,
  model: string,
  options: SessionModelOptions,
): Promise<RuntimeErrorData | null> {
  const status = getSessionStatus(sessionId);
  // Refused without a call, but in the form of a Runtime error, so the caller has one kind of
  // result to handle. Without a known status the call goes out unchecked.
  if (status && modelBlockedInMode(status.harness, model, status.mode))
    return { code: "invalid_params", message: "The model cannot run in this mode" };
  const result = await setSessionModel(sessionId, model, options);
  if (!result) return NO_ANSWER;
  return result.ok ? null : result.error;
}

/** Gives a chat's running session another model. `onModeConflict` decides what happens when its mode rules that out. */
export async function changeSessionModel(
  chatId: string,
  sessionId: string,
  model: string,
  fast?: boolean,
  onModeConflict?: (mode: SessionMode) => void,
): Promise<void> {
  // Runs up to its first `await` at once, so the request is already stored here unless the mode
  // ruled the model out.
  const change = runChange(chatId, sessionId, model, fast, onModeConflict);
  modelChangesInFlight.set(chatId, change);
  // What the person sends next is meant for the model that they chose last.
  holdUpMessages(
    chatId,
    change.then(() => null),
  );
  await change;
  // A later change may have put its own promise here, and deleting that would let
  // `waitForModelChange` return too early.
  if (modelChangesInFlight.get(chatId) === change) modelChangesInFlight.delete(chatId);
}

async function runChange(
  chatId: string,
  sessionId: string,
  model: string,
  fast: boolean | undefined,
  onModeConflict: ((mode: SessionMode) => void) | undefined,
): Promise<void> {
  const status = getSessionStatus(sessionId);
  // A conflict known beforehand stores no request, so no change shows and an earlier request stays
  // as it was.
  if (status && modelBlockedInMode(status.harness, model, status.mode)) {
    if (onModeConflict) onModeConflict(status.mode);
    else showModelFallback(status.harness, model, status.mode);
    return;
  }
  const request = { model, fast, sessionId, requestId: crypto.randomUUID() };
  setModelChange(chatId, { ...request, state: "calling" });
  // Reads the status anew, since the mode can change during the call. Without `onModeConflict` the
  // result is null, and the refusal ends as an ordinary failure.
  const conflictOf = (error: RuntimeErrorData): SessionMode | null => {
    const now = getSessionStatus(sessionId);
    return onModeConflict && now && isModelModeRefusal(error, now.harness, model, now.mode) ? now.mode : null;
  };
  const result = await setSessionModel(sessionId, model, { fast }, (error) => conflictOf(error) !== null);
  // A newer change, a clearing or a reset has removed this request, so its answer must not
  // overwrite what is there now.
  if (modelChangeOf(chatId)?.requestId !== request.requestId) return;
  const conflict = result?.ok === false ? conflictOf(result.error) : null;
  if (conflict) {
    clearModelChange(chatId);
    onModeConflict?.(conflict);
  } else if (result?.ok) setModelChange(chatId, { ...request, state: "sent" });
  else setModelChange(chatId, { ...request, state: "failed", runtimeCode: result?.error.code });
}

export async function waitForModelChange(chatId: string): Promise<void> {
  // Looks again after each wait, because a newer change may have taken the place of the one
  // awaited. A refused change ends the wait as well.
  for (let change = modelChangesInFlight.get(chatId); change; change = modelChangesInFlight.get(chatId))
    await change;
}
