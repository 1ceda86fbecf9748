import type { Chat } from "@mivo/shared/records/chat";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import {
  type ContinuationStart,
  ContinuationStartSchema,
} from "@mivo/shared/runtime/protocol/continuation-start";
import { modelBlockedInMode, showModelFallback } from "../../../engines/models/rules";
import { currentRuntime } from "../../../stores/current-runtime";
import { refreshChatBinding } from "../../../stores/record-tables";
import { findChat, findProject } from "../../../stores/records";
import { getSessionStatus } from "../../../stores/sessions";
import { holdUpMessages } from "../../../stores/stops";
import { runWithModeRecovery } from "../recovery";
import { browserFlag, enabledApps } from "../session-options";
import { accept, type ContinuationResult, call, refused } from "./call";
import { savePending } from "./pending";
import { clientViewCapability, continuationStartExtras, rememberedStart, rememberStart } from "./remembered";
import { type ChatContinuationState, exclusive, states, update } from "./store";

const NOT_SAVED = { code: "invalid_state", message: "Continuation setup could not be saved" } as const;

/** What the person, or Mivo, wants the chat to go on with. It always goes on in its own mode. */
type ContinuationChoice = Omit<ContinuationStart, "mode">;

/** A choice for the chat of this session that nobody has made before. */
export const newContinuationChoice = (
  session_id: string,
  choice: Omit<
    ContinuationChoice,
    "contract_version" | "action" | "session_id" | "request_id" | "trigger_seq"
  >,
): ContinuationChoice => ({
  contract_version: 1,
  action: "start",
  session_id,
  request_id: crypto.randomUUID(),
  trigger_seq: null,
  ...choice,
});

/** The start as the Runtime gets it, left with the AI apps that may work for the person; null where none may. */
export function continuationStartContract(chat: Chat, choice: ContinuationChoice): ContinuationStart | null {
  const candidate_harnesses = [...enabledApps(choice.candidate_harnesses)];
  const isAllowed = choice.harness === null || candidate_harnesses.includes(choice.harness);
  if (candidate_harnesses.length === 0 || !isAllowed) return null;
  return ContinuationStartSchema.parse({ ...completed(chat, choice), candidate_harnesses });
}

const completed = (chat: Chat, choice: ContinuationChoice): ContinuationStart =>
  fitStartToMode(
    ContinuationStartSchema.parse({
      ...choice,
      browser: browserFlag(choice.browser, choice.harness),
      ...continuationStartExtras(chat),
    }),
  );

/** Leaves the model to the AI app where the wanted one cannot run in the chat's mode. */
function fitStartToMode(start: ContinuationStart): ContinuationStart {
  const { harness, model, mode } = start;
  if (harness === null || model === null || !modelBlockedInMode(harness, model, mode)) return start;
  showModelFallback(harness, model, mode);
  const { fast: _, ...rest } = start;
  return { ...rest, model: null };
}

/** Whether the session already works as the start wants it to. */
export function startChangesNothing(start: ContinuationStart): boolean {
  const { session_id, harness, model, mode, fast } = start;
  const status = getSessionStatus(session_id);
  return (
    status?.harness === harness &&
    !modelBlockedInMode(status.harness, status.model, mode) &&
    (model === null || model === status.model) &&
    (fast === undefined || fast === (status.fast ?? false))
  );
}

interface StartOptions {
  /** Starts a new session even if nothing else changes. */
  readonly force?: boolean;
}

/** Moves the chat to another AI app or model. The chat keeps the request, so that any window can see to it. */
export const startChatContinuation = (
  chatId: string,
  choice: ContinuationChoice,
  options: StartOptions = {},
): Promise<void> => {
  const asked = exclusive(chatId, () => start(chatId, choice, options));
  // Once the Runtime knows of the move, what is written goes along.
  holdUpMessages(
    chatId,
    asked.then(() => null),
  );
  return asked.then(() => {});
};

async function start(chatId: string, choice: ContinuationChoice, { force }: StartOptions) {
  const chat = findChat(chatId)?.value;
  const client = currentRuntime();
  if (!chat || !client) return;
  // Whoever stores the request with the chat has it started by this.
  if (chat.pending_continuation && chat.pending_continuation.request_id !== choice.request_id) return;
  const wanted = completed(chat, choice);
  if (wanted.session_id !== chat.active_session_id) return;
  const isPlain =
    wanted.reason === "manual" && !wanted.destination_folder && !wanted.requires.includes("vision");
  if (!force && isPlain && startChangesNothing(wanted)) return;

  update(chatId, { selection: wanted, starting: true, startRefused: false, error: null, refusal: null });
  rememberStart(chatId, wanted);
  const allowed = continuationStartContract(chat, wanted);
  if (!allowed) return update(chatId, { refusal: "selection", retrying: false, starting: false });
  if (!(await savePending(chatId, allowed)))
    return update(chatId, { refusal: "binding_save", retrying: false, starting: false });
  if (pendingRequest(chatId) !== allowed.request_id) return update(chatId, { starting: false });
  const cleared = { operation: null, error: null, refusal: null } as const;
  update(chatId, { ...cleared, selection: allowed, starting: true, cancelling: false, retrying: false });
  rememberStart(chatId, null);

  const result = await callInAllowedMode(chatId, client, allowed);
  if (result.ok) return accept(chatId, result.data);
  if (!result.startRefused) return refused(chatId, client, result.error);
  update(chatId, { startRefused: true, error: result.error, starting: false });
}

const pendingRequest = (chatId: string) => findChat(chatId)?.value.pending_continuation?.request_id;

async function callInAllowedMode(
  chatId: string,
  client: RuntimeCaller,
  start: ContinuationStart,
): Promise<ContinuationResult> {
  let sent = start;
  const result = await runWithModeRecovery(async (given: ContinuationStart): Promise<ContinuationResult> => {
    const next = fitStartToMode(given);
    const isSaved = next.mode === sent.mode || (await savePending(chatId, next));
    if (!isSaved || pendingRequest(chatId) !== start.request_id) return { ok: false, error: NOT_SAVED };
    sent = next;
    return call(client, next);
  }, start);
  return result;
}

/** Tries again to move the chat, or moves it elsewhere where the last choice failed. */
export const retryChatContinuation = (chatId: string, replacement?: ContinuationChoice): Promise<void> =>
  exclusive(`${chatId}:retry`, () => retry(chatId, replacement), chatId).then(() => {});

async function retry(chatId: string, wanted: ContinuationChoice | undefined): Promise<void> {
  const chat = findChat(chatId)?.value;
  const client = currentRuntime();
  const state = states.get(chatId);
  if (!chat || !client || state?.retrying) return;
  const replacement = wanted ?? whereProjectIs(chat, state);
  const pending = chat.pending_continuation;
  const concerned = pending ?? state?.operation;
  const remembered = rememberedStart(chatId);
  const isNew =
    !pending &&
    !replacement &&
    state?.operation?.phase !== "complete" &&
    (!remembered || remembered.request_id === state?.operation?.request_id);
  if (!concerned || isNew) {
    const choice = replacement ?? remembered ?? renewed(state?.selection);
    if (choice) await startChatContinuation(chatId, choice);
    return;
  }

  const known = await call(client, { ...concerned, action: "read" });
  if (!known.ok && known.error.code !== "invalid_params") return refused(chatId, client, known.error);
  if (known.ok) {
    await accept(chatId, known.data);
    if (replacement && pending && known.data.failure?.uncertain_send) return;
    if (known.data.phase === "complete") {
      await refreshChatBinding(chatId);
      if (replacement) return;
    }
  }
  const choice = replacement ?? (pending ? undefined : remembered);
  const next = choice && continuationStartContract(chat, choice);
  if (next === null) return update(chatId, { refusal: "selection", retrying: false });
  update(chatId, { ...(next && { selection: next }), retrying: true, refusal: null, error: null });
  const result = await call(client, {
    action: "retry",
    session_id: concerned.session_id,
    request_id: concerned.request_id,
    if_version: known.ok ? known.data.version : 1,
    ...(next ? { replacement: next } : { client_view: clientViewCapability() }),
  });
  if (!result.ok) {
    update(chatId, { retrying: false });
    return refused(chatId, client, result.error);
  }
  if (result.data.retry_outcome !== "settling") {
    await refreshChatBinding(chatId);
    update(chatId, { retrying: false });
  }
  await accept(chatId, result.data);
}

/** The folder that the chat's project has by now, where its session began in another one. */
function movedProjectFolder({ project_id, active_session_id }: Chat): string | null {
  const project = findProject(project_id)?.value;
  const cwd = getSessionStatus(active_session_id)?.cwd;
  return project && !project.archived && cwd !== undefined && project.folder !== cwd ? project.folder : null;
}

/** The folder that the move was to begin in is gone. */
export const lacksFolder = (state: ChatContinuationState | null | undefined): boolean => {
  const { code, details } = state?.error ?? state?.operation?.failure ?? {};
  return code === "invalid_params" && details?.reason === "cwd_missing";
};

/** The same move, to where the project's folder is by now, after it was not found where the chat began. */
function whereProjectIs(chat: Chat, state: ChatContinuationState | undefined): ContinuationStart | undefined {
  const start = renewed(state?.selection ?? chat.pending_continuation?.start);
  const destination_folder = lacksFolder(state) ? movedProjectFolder(chat) : null;
  if (!start || start.destination_folder !== undefined || destination_folder === null) return undefined;
  return { ...start, destination_folder };
}

/** The same choice as a request of its own. */
const renewed = (start: ContinuationStart | null | undefined): ContinuationStart | undefined =>
  start ? { ...start, request_id: crypto.randomUUID() } : undefined;
