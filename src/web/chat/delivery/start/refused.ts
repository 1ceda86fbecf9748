import { sentDraftOf } from "@mivo/shared/records/draft";
import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import type { StartFailure } from "../../../coworkers/start-result";
import { currentDraft, draftIds, editDraft } from "../../../stores/drafts";
import { onAppDataReset } from "../../../stores/lifecycle";
import type { Message } from "../../../stores/message";
import { messageOf, useSentFrom } from "../../../stores/sent-drafts";

// First messages whose chats could not start. Each stands where its chat would, until it is sent again or taken back.

export interface RefusedStart {
  readonly message: Message;
  readonly failure: StartFailure;
}

/** Nobody answered; whoever was asked may have gone. */
export const NOT_REACHED: StartFailure = { ok: false, kind: "runtime", error: NO_ANSWER };

/** By message: why, where this page has heard it. */
const failures = new Map<string, StartFailure>();
onAppDataReset(() => failures.clear());

/** Says why no chat has started with the message; null takes that back. */
export function tellRefusedStart({ key, draftId = "" }: Message, failure: StartFailure | null): void {
  if (failure) failures.set(key, failure);
  else failures.delete(key);
  editDraft(draftId, { refused: failure !== null });
}

/** `place`: the draft of the new chat. */
export const refusedStartsOf = (place: string): readonly RefusedStart[] =>
  [...draftIds()].sort().flatMap((id) => {
    const { key = "" } = sentDraftOf(id) ?? {};
    const draft = currentDraft(id);
    if (sentDraftOf(id)?.place !== place || !draft.refused) return [];
    return [{ message: messageOf(id, draft), failure: failures.get(key) ?? NOT_REACHED }];
  });

export const useRefusedStarts = (place: string): readonly RefusedStart[] =>
  useSentFrom(place, refusedStartsOf);
