import { reportHandledError } from "@mivo/shared/report/handled";
import { toRuntimeError } from "@mivo/shared/runtime/calling/call-failure";
import type { ContinuationStart } from "@mivo/shared/runtime/protocol/continuation-start";
import type { ContinuationStatus } from "@mivo/shared/runtime/protocol/continuation-status";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { createKeyedStore, useKeyedStore } from "../../../stores/keyed-store";
import { onAppDataReset } from "../../../stores/lifecycle";
import { findChat } from "../../../stores/records";

// Where a chat stands that moves to another AI app, model or folder, as far as the page knows.

/** What counts of a move while it goes on. */
export type ContinuationOperation = Omit<
  ContinuationStatus,
  "handoff" | "phase_session_ids" | "retry_outcome"
>;

export interface ChatContinuationState {
  /** What the Runtime last told. */
  readonly operation: ContinuationOperation | null;
  /** Why the page did not even ask: none of the AI apps may work for the person, or the chat could not be saved. */
  readonly refusal: "selection" | "binding_save" | null;
  readonly error: RuntimeErrorData | null;
  /** The start that was chosen last. */
  readonly selection: ContinuationStart | null;
  // What is being asked just now.
  readonly starting: boolean;
  readonly retrying: boolean;
  readonly cancelling: boolean;
  /** The Runtime refused the chosen start. */
  readonly startRefused: boolean;
}

export const IDLE: ChatContinuationState = {
  operation: null,
  refusal: null,
  error: null,
  selection: null,
  starting: false,
  retrying: false,
  cancelling: false,
  startRefused: false,
};

export const states = createKeyedStore<ChatContinuationState>();
const running = new Map<string, Promise<unknown>>();
let generation = 0;

onAppDataReset(() => {
  generation += 1;
  running.clear();
  states.clear();
});

export const update = (chatId: string, fields: Partial<ChatContinuationState>): void =>
  states.set(chatId, { ...(states.get(chatId) ?? IDLE), ...fields });

export const useContinuation = (chatId: string | null): ChatContinuationState | null =>
  useKeyedStore(states, chatId) ?? null;

/**
 * Runs one request of a kind at a time; whoever asks meanwhile shares it. A fault becomes the chat's error, and nothing
 * stays locked by it.
 */
export function exclusive<T>(key: string, run: () => Promise<T>, chatId = key): Promise<T | undefined> {
  const known = running.get(key);
  if (known) return known as Promise<T | undefined>;
  const begun = generation;
  const settled = run()
    .catch((error: unknown) => {
      reportHandledError(error, { site: "chat.continuation", sessionId: chatId });
      const idle = { starting: false, retrying: false, cancelling: false };
      if (begun === generation) update(chatId, { error: toRuntimeError(error), ...idle });
      return undefined;
    })
    .finally(() => {
      if (running.get(key) === settled) running.delete(key);
    });
  running.set(key, settled);
  return settled;
}

/** The request of this kind that is under way. */
export const exclusiveRun = (key: string): Promise<unknown> | undefined => running.get(key);

/** Forgets a move that is over, once the chat waits for it no longer. */
export function releaseSettledIntent(chatId: string): void {
  const chat = findChat(chatId);
  if (chat && !chat.value.pending_continuation) states.set(chatId, undefined);
}
