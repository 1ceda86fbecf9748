import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import type { StartFailure } from "../../../coworkers/start-result";
import { createKeyedStore, useKeyedStore } from "../../../stores/keyed-store";
import { onAppDataReset } from "../../../stores/lifecycle";
import type { Message } from "../../../stores/message";

// First messages whose chats could not start. Each stands where its chat would, until it is sent again or taken back.

export interface RefusedStart {
  readonly message: Message;
  readonly failure: StartFailure;
}

/** Nobody answered; whoever was asked may have gone. */
export const NOT_REACHED: StartFailure = { ok: false, kind: "runtime", error: NO_ANSWER };

const NOTHING: readonly RefusedStart[] = [];
/** By the draft of the new chat. */
const refusedStarts = createKeyedStore<readonly RefusedStart[]>();
onAppDataReset(refusedStarts.clear);

export const refusedStartsOf = (draftId: string): readonly RefusedStart[] =>
  refusedStarts.get(draftId) ?? NOTHING;

export const useRefusedStarts = (draftId: string): readonly RefusedStart[] =>
  useKeyedStore(refusedStarts, draftId) ?? NOTHING;

/** Says why no chat has started with the message; null takes that back. */
export function tellRefusedStart(draftId: string, message: Message, failure: StartFailure | null): void {
  const others = refusedStartsOf(draftId).filter((one) => one.message.key !== message.key);
  const next = failure ? [...others, { message, failure }] : others;
  refusedStarts.set(draftId, next.length > 0 ? next : undefined);
}
